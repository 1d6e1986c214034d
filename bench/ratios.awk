# Reads the results of the benchmarks as CSV, and prints the time of each that has a peer as a multiple of the peer's.
# The peer of "Name/arguments" is called "Name_Peer/arguments".
BEGIN { FS = ","; nanoseconds["ns"] = 1; nanoseconds["us"] = 1e3; nanoseconds["ms"] = 1e6; nanoseconds["s"] = 1e9 }

/^"/ {
    gsub(/"/, "", $1)
    names[++count] = $1
    time[$1] = $3 * nanoseconds[$5]
}

END {
    for (i = 1; i <= count; ++i) {
        if (!match(names[i], /_[A-Za-z0-9]+/) || index(substr(names[i], 1, RSTART), "/")) continue
        ours = substr(names[i], 1, RSTART - 1) substr(names[i], RSTART + RLENGTH)
        if (ours in time && time[names[i]] > 0)
            printf "%-56s %6.2f of %s\n", ours, time[ours] / time[names[i]], substr(names[i], RSTART + 1, RLENGTH - 1)
    }
}
