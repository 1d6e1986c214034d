#!/usr/bin/env bash
# pages.sh ROOT: whether docs/hosting.md shows the example functions as they are.
set -euo pipefail
cd "$1"

page=$(<docs/hosting.md)
faults=0
for file in examples/functions/*.cpp; do
    [[ $page == *$'```cpp\n'"$(<"$file")"$'\n```'* ]] || { echo "The page shows another $file" && faults=1; }
done
exit $faults
