#!/usr/bin/env bash
# rooms.sh ROOT: whether each folder of src/ includes only from those that CMakeLists.txt says it uses, directly or
# through others, and from each that is named there.
set -euo pipefail
cd "$1"

declare -A reachable
faults=0
fault() { echo "$1" && faults=$((faults + 1)); }

while read -r room used; do
    reachable[$room]=" $room "
    included=" $(grep -rhoP '^#include "\K[a-z]+(?=/)' "src/$room" | sort -u | tr '\n' ' ') "
    for other in $used; do
        reachable[$room]+=${reachable[$other]}
        [[ $included == *" $other "* ]] || fault "$room doesn't need $other"
    done
    for other in $included; do
        [[ ${reachable[$room]} == *" $other "* ]] || fault "$room includes from $other, which CMakeLists.txt doesn't say"
    done
done < <(sed -nE 's/^add_room\((\w+) USES ([^)]*)\)/\1 \2/p' CMakeLists.txt | sed -E 's/ deps::\w+//g')
[ ${#reachable[@]} -gt 10 ] && [ $faults = 0 ]
