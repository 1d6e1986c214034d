#!/usr/bin/env bash
# Runs a Windows program with a Windows folder of our own: wine.sh PROGRAM ARGUMENT...
# With no program it only makes that folder ready. Windows' services go on for a while; `wine.sh stop` ends them.
set -euo pipefail

export WINEPREFIX=${XDG_CACHE_HOME:-$HOME/.cache}/vendramix/wine
export WINEDEBUG=-all
export WINEDLLOVERRIDES="mscoree,mshtml,winedbg.exe=" # with its debugger, a crashed program often ends with success

mkdir -p "$WINEPREFIX"
if [ ! -e "$WINEPREFIX/ready" ]; then
    (
        flock 9
        # The services inherit the output of the first call, so it must not be ours.
        [ -e "$WINEPREFIX/ready" ] || wineboot -i >/dev/null 2>&1 </dev/null 9>&-
        touch "$WINEPREFIX/ready"
    ) 9>"$WINEPREFIX.lock"
fi

case ${1-} in
    "") ;;
    stop) wineserver -k ;;
    *) exec wine "$@" ;;
esac
