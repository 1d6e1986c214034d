#!/usr/bin/env bash
# Runs a Windows program with a Windows folder of our own: wine.sh PROGRAM ARGUMENT...
# With no program it only makes that folder ready. `wine.sh stop` ends what still runs, unless another program needs it.
set -euo pipefail

export WINEPREFIX=${XDG_CACHE_HOME:-$HOME/.cache}/vendramix/wine
export WINEDEBUG=-all
export WINEDLLOVERRIDES="mscoree,mshtml,winedbg.exe=" # with its debugger, a crashed program often ends with success

# Wine needs a fixed address at which Linux now and then begins a process's heap, and that process can't start.
wine=(setarch --addr-no-randomize wine)
setarch --addr-no-randomize true 2>/dev/null || wine=(wine)

mkdir -p "$WINEPREFIX"
exec 9>"$WINEPREFIX.lock"

if [ "${1-}" = stop ]; then
    flock --nonblock 9 && wineserver -k 9>&- || true
    exit
fi

if [ ! -e "$WINEPREFIX/ready" ]; then
    flock 9
    # Windows' services inherit the output of the first call, so it must not be ours.
    [ -e "$WINEPREFIX/ready" ] || "${wine[@]}" wineboot -i >/dev/null 2>&1 </dev/null 9>&-
    touch "$WINEPREFIX/ready"
fi
[ $# = 0 ] && exit

# A program that was killed can stay behind with its output open, and whoever reads that would wait for it.
output=$(mktemp)
trap 'rm "$output"' EXIT
flock --shared 9
program=$(realpath "$1")
shift
for _ in 1 2 3; do
    status=0
    # Wine kills a program that is slow to go after its end. `start` tells how it ended all the same.
    "${wine[@]}" start /wait /b /unix "$program" "$@" >"$output" 2>&1 </dev/null 9>&- || status=$?
    # A further try only when Wine itself has failed, at the start or at the very end.
    [ $status != 0 ] && grep -qE '^(ShellExecuteEx failed|Inconsistency detected by ld.so)' "$output" || break
done
cat "$output"
exit $status
