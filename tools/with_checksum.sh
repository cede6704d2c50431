#!/usr/bin/env bash
# with_checksum.sh COMMAND...: compiles, and writes the output's checksum beside it, as OUTPUT.sum. ccache reads that in
# place of a precompiled header, whose 100 MB it would otherwise hash for every file: a third of the build's time.
set -euo pipefail
# A header's name is kept as it was found, and would lead every other clone to this one.
root=$(cd "$(dirname "$0")/.." && pwd)
command=("${@/#-I$root/-I$(realpath --relative-to . "$root")}")
while [ "$1" != -o ]; do shift; done
# ccache would take an old output for an input of the new one, and no other clone has that.
rm -f "$2" "$2.sum"
"${command[@]}"
sha1sum <"$2" >"$2.sum"
