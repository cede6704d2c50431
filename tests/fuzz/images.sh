#!/usr/bin/env bash
# tests/fuzz/images.sh [seconds] [libFuzzer's options]: fuzzes the readers of src/fs and the module linker.
# Needs clang with libFuzzer and the sanitizers, and the titles of ./test. A crash, an input that takes over a second or
# more than 512 MiB stops it and lands in build/fuzz; once mended, keep it in tests/fuzz/images, which ./test replays.
set -euo pipefail
cd "$(dirname "$0")/../.."
out=build/fuzz
packaged=build/release/titles/packaged
mkdir -p $out/corpus

flags=(-std=c++20 -O1 -gline-tables-only -fsanitize=fuzzer,address,undefined -fno-sanitize-recover=all)
sources=(tests/fuzz/images.cpp tests/fs/read_everything.cpp src/{fs,memory,core/cro}/*.cpp
         src/base/{environment,file_map,files,fmt,log/log,text,zeroed_memory}.cpp)
objects=("${sources[@]/%/.o}")
objects=("${objects[@]/#/$out/}")
dirname "${objects[@]}" | xargs mkdir -p
printf '%s\n' "${sources[@]}" |
    xargs -P "$(nproc)" -I{} ccache clang++ "${flags[@]}" -D_GLIBCXX_ASSERTIONS -Isrc -Itests -c {} -o $out/{}.o
clang++ "${flags[@]}" "${objects[@]}" -lz -o $out/images

cp $packaged/{*.c??,*.level3,extras/*,patches/*ps} $packaged/../modules.*.cro tests/fuzz/images/* $out/corpus
tail -c +5 $packaged/patches/checked.bps | head -c -12 > $out/corpus/bps-actions

# The sanitizer would otherwise hold 256 MiB of freed memory against the limit.
ASAN_OPTIONS=quarantine_size_mb=16 FUZZ_MOD_FOLDER=$out/mod \
    $out/images -max_total_time="${1:-60}" -timeout=1 -rss_limit_mb=512 -artifact_prefix=$out/ "${@:2}" $out/corpus
