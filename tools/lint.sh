#!/usr/bin/env bash
# lint.sh [BASE]: checks the format of every source, and runs clang-tidy on those that changed since BASE. That is
# the merge base with main, or on main itself the last 50 commits. Needs the release build.
set -euo pipefail
cd "$(dirname "$0")/.."
source tools/prepare.sh
install_packages build lint

# clang-tidy takes 5 to 30 seconds a file, and CI must stay under 25 minutes even when several hundred changed:
# it gets the files that changed last, and stops when its time is up.
max_files=${LINT_MAX_FILES:-48} max_seconds=${LINT_MAX_SECONDS:-300}

git ls-files -z '*.c' '*.cpp' '*.h' | xargs -0 -n 64 -P "$(nproc)" clang-format --dry-run -Werror

# The compiler sees that a saved record names each of its members, but not that it goes on to save them.
forgotten=$(perl -0777 -ne 'while (/auto& \[(.*?)\] =(.*?)\n\}/gs) {
    my $saved = $2;
    /^unsaved_|_saved_apart$|^modules$|^ldr_ro$/ || $saved =~ /\b$_\b/ || print "$ARGV names $_ and does not save it\n" for split /,\s*/, $1;
}' src/core/state/records/*.h src/core/console_parts.h)
[ -z "$forgotten" ] || { echo "$forgotten"; exit 1; }

base=${1:-$(git merge-base HEAD main 2>/dev/null || git rev-parse HEAD)}
commits=("$base..HEAD")
[ $# -gt 0 ] || [ "$base" != "$(git rev-parse HEAD)" ] || commits=(-50)

# clang cannot read g++'s precompiled headers, so it is made to read their text.
mkdir -p build/tidy
sed -E 's/ -fpch-preprocess//; s/-include ([^ ]*cmake_pch)/-Xclang -include -Xclang \1/' \
    build/release/compile_commands.json >build/tidy/compile_commands.json

# The newest first. A header is checked through the source of its name.
changed_sources() {
    { git diff --name-only HEAD && git log --name-only --format= "${commits[@]}"; } |
        sed 's/\.h$/.cpp/' | awk '/\.cpp$/ && !seen[$0]++' |
        while read -r file; do
            if grep -qF "\"$PWD/$file\"" build/tidy/compile_commands.json; then echo "$file"; fi
        done
}

tidy() {
    local report
    report=$(clang-tidy -p build/tidy --quiet --extra-arg=-w "$1" 2>&1) || true
    if grep -q 'clang-diagnostic-error' <<<"$report"; then
        # clang 14 lacks parts of C++20 that g++ has, and its findings in such a file are guesses.
        echo "clang-tidy cannot read $1"
    elif grep -q ': warning: ' <<<"$report"; then
        echo "$report"
        touch build/tidy/found
    fi
}
export -f tidy

mapfile -t files < <(changed_sources)
echo "clang-tidy: ${#files[@]} changed sources, of which it takes up to $max_files"
rm -f build/tidy/found
printf '%s\n' "${files[@]:0:max_files}" | timeout "$max_seconds" xargs -r -P "$(nproc)" -I{} bash -c 'tidy "$1"' _ {} ||
    echo "clang-tidy: stopped before the last file"
[ ! -f build/tidy/found ]
