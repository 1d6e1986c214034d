#!/usr/bin/env bash
# make-data.sh BUILD INPUT...: puts the databases that travel inside the library into BUILD/resources, and links
# to the layers of the sample server into BUILD/world. The data maker is built and run only when no checkout on this
# machine has run it with the same inputs and data packages.
set -euo pipefail
build=$1
shift
cd "$(dirname "$0")/.."
. cmake/packages.sh

key=$({ cat "$@" && dpkg-query --show "${data_packages[@]}"; } | sha1sum)
cache=${XDG_CACHE_HOME:-$HOME/.cache}/vendramix
made=$cache/data-${key::12}

mkdir -p "$cache"
exec 9>"$made.lock"
flock 9
if [ ! -d "$made" ]; then
    # What no checkout has used for a day goes.
    find "$cache" -maxdepth 1 -name 'data-*' -mtime +0 -exec rm -rf {} +
    work=$(mktemp -d "$made.XXXX")
    trap 'rm -rf "$work"' EXIT
    echo "Building the data maker"
    # Optimised and for this machine, whatever the build that asks. All presets of a checkout share the folder.
    mkdir -p build/data
    flock build/data sh -c 'cmake --preset release -B build/data && cmake --build build/data --target make_data' \
        >"$work/log" 2>&1 || { cat "$work/log" && exit 1; }
    mkdir "$work/data"
    build/data/tools/make_data resources/data "$work/data"
    mv "$work/data" "$made"
fi

touch "$made"
mkdir -p "$build/world"
ln -sf "$made"/layer_*.vtdb "$build/world"
for name in airspaces mora vmap0_borders waypoints; do
    cmake -E copy_if_different "$made/$name.vtdb" "$build/resources"
done
