#!/usr/bin/env bash
# cached.sh COMMAND...: compiles through ccache, so that one clone's objects serve every other clone.
# ccache reads a source before the compiler does. What an edit in between gave would be filed under the old text, so the
# compiler too is started through this script, which then reports a failure: ccache files nothing, and the source is
# compiled once more without it. For headers ccache sees to that itself, unless its sloppiness forbids it.
edited=75
if [ -z "${compiling_since-}" ]; then
    root=$(dirname "${0%/*}")
    # Objects from before the namespace may not be what their sources say.
    export CCACHE_NAMESPACE=morvek CCACHE_BASEDIR=$root CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1 CCACHE_PCH_EXTSUM=1 \
        CCACHE_SLOPPINESS=pch_defines,time_macros
    # ccache splits the prefix at its blanks, which the clone's own path may have.
    compiling_since=$EPOCHREALTIME PATH=${0%/*}:$PATH CCACHE_PATH='' CCACHE_PREFIX=${0##*/} ccache "$@"
    status=$?
    [ $status = $edited ] || exit $status
    exec "$@"
fi

"$@" || exit
source=
for argument; do
    [[ $argument != *.c[px][px] ]] || source=$argument
done
[ -n "$source" ] || exit 0
# A file's time can lie some milliseconds behind the clock. The user's language chooses the decimal mark.
changed=$(stat -c %.6Z "$source")
[ $((${changed/[.,]/} + 10000)) -lt "${compiling_since/[.,]/}" ] || exit $edited
