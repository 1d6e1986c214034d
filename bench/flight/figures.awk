# Reads lines of flight, figure and value, and prints the chart's figures beside the empty map's and beside their aims.
{ of[$1, $2] = $3 }

function row(name, chart, empty, unit, result, meaning, aim) {
    printf "%-40s %8.2f %8.2f %-3s %7.2f %-31s", name, chart, empty, unit, result, meaning
    print aim == "" ? "" : sprintf(" %4s%s", aim, result > aim ? "  missed" : "")
}

function frames(name, suffix, clock, medianAim, slowAim,    chart, empty) {
    chart = "chart" suffix
    empty = "empty" suffix
    row("median frame, " name, of[chart, clock "_median"], of[empty, clock "_median"], "ms",
        of[chart, clock "_median"] / emptyFrame, "empty software frames", medianAim)
    row("  slowest in a hundred", of[chart, clock "_slow"], of[empty, clock "_slow"], "ms",
        (of[chart, clock "_slow"] - of[chart, clock "_median"]) / emptyFrame, "of them above the median", slowAim)
}

END {
    emptyFrame = of["empty", "frame_median"]
    printf "%-40s %8s %8s %44s%4s\n", "", "chart", "empty", "", "aim"
    row("start with a warm cache", of["chart", "complete"], of["empty", "first_frame"], "s",
        of["chart", "complete"] - of["empty", "first_frame"], "s more", 1.2)
    frames("software renderer", "", "frame", 5, 3)
    frames("GALLIUM_NOOP=1", "_undrawn", "frame", 0.5, 3)
    frames("the same in processor time", "_undrawn", "thread", "", "")
    frames("at rest, in processor time", "_undrawn", "rest", "", "")
    row("most memory", of["chart", "memory"], of["empty", "memory"], "MB",
        of["chart", "memory"] - of["empty", "memory"], "MB more", 300)
    row("  after a second trip round the world", of["chart", "second_trip"], of["empty", "held"], "MB",
        100 * (of["chart", "second_trip"] / of["chart", "first_trip"] - 1), "% more than after the first", 5)
}
