#!/usr/bin/env bash
# with_checksum.sh COMMAND...: compiles, and writes the output's checksum beside it, as OUTPUT.sum. ccache reads that in
# place of a precompiled header, whose 100 MB it would otherwise hash for every file: a third of the build's time.
set -euo pipefail
"$@"
while [ "$1" != -o ]; do shift; done
sha1sum <"$2" >"$2.sum"
