#!/bin/sh
# cached.sh COMPILER ARGUMENT...: compiles through ccache, also with precompiled headers.
export CCACHE_DEPEND=1 CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1
ccache "$@" || exit

# ccache reads this sum in place of the header's 100 MB, for every file that uses it.
for argument; do
    case $argument in *.gch) sha1sum <"$argument" >"$argument.sum" ;; esac
done
