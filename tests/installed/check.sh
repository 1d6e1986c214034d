#!/usr/bin/env bash
# check.sh BUILD [TOOLCHAIN EMULATOR]: installs a build, builds the viewer against the installed files alone, and has it
# take a picture.
set -euo pipefail
work=$1/installed
rm -rf "$work"
cmake --install "$1" --prefix "$work" >/dev/null
cmake -S "$(dirname "$0")" -B "$work/viewer" -G Ninja -DVendramix_DIR="$work/lib/cmake/Vendramix" \
    -DCMAKE_RUNTIME_OUTPUT_DIRECTORY="$work/bin" ${2:+--toolchain "$2"} >/dev/null
cmake --build "$work/viewer"
XDG_DATA_HOME=$work/data ${3-} "$work"/bin/viewer* --size 320x200 --screenshot "$work/picture.png"
test -s "$work/picture.png"
