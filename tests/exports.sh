#!/usr/bin/env bash
# exports.sh LIBRARY NAME...: the library shows these names and no others, and a Windows one needs only system libraries.
set -euo pipefail
library=$1
shift

if [[ $library = *.dll ]]; then
    tables=$(x86_64-w64-mingw32-objdump -p "$library")
    exported=$(sed -n '/^\[Ordinal\/Name Pointer\] Table/,/^$/s/^\s*\[ *[0-9]*\] //p' <<<"$tables")
    system=$(ls /usr/lib/x86_64-linux-gnu/wine/x86_64-windows)
    # Names that begin with api-ms- stand for system libraries that change from version to version.
    for needed in $(sed -n '/api-ms-/d; s/^.*DLL Name: //p' <<<"$tables"); do
        grep -qix "$needed" <<<"$system" ||
            { echo "needs $needed, which is no library of the system" && exit 1; }
    done
else
    exported=$(nm --dynamic --defined-only --format=just-symbols "$library" | sed 's/@.*//')
fi

diff <(printf '%s\n' "$@" | sort) <(sort <<<"$exported") || { echo "(< missing, > too many)" && exit 1; }
echo "$# names, as listed"
