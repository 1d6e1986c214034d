#!/usr/bin/env bash
# compare.sh BUILD: flies over the chart and over an empty map, and prints the figures side by side. Each flight is a
# process of its own: start and memory are a process's, and so is the choice of the renderer. Needs a display.
set -euo pipefail
build=$1
XDG_DATA_HOME=$(mktemp -d)
export XDG_DATA_HOME LIBGL_ALWAYS_SOFTWARE=1

exec {from_server}< <(exec "$build/examples/server/sample_server" --port 0)
trap "kill $!; rm -rf '$XDG_DATA_HOME'" EXIT
read -r -u "$from_server" _ _ server

# fly NAME WORD...
fly() {
    echo "Flying: $1" >&2
    "$build/bench/flight" "$server" "${@:2}" | sed "s/^/$1 /"
}

{
    fly warm_up chart
    fly empty empty frames
    fly chart chart frames trips
    GALLIUM_NOOP=1 fly empty_undrawn empty frames
    GALLIUM_NOOP=1 fly chart_undrawn chart frames
} >"$XDG_DATA_HOME/figures"
awk -f "$(dirname "$0")/figures.awk" "$XDG_DATA_HOME/figures"
