#!/usr/bin/env bash
# tests/fuzz/wireless.sh [seconds] [libFuzzer's options]: fuzzes a room's frames, the wireless messages and both services.
# Needs clang with libFuzzer and the sanitizers, and the release build of ./test, which supplies the rest of the console.
# An input that crashes, or takes over a second or more than 1 GiB, stops it and lands in build/fuzz.
set -euo pipefail
cd "$(dirname "$0")/../.."
out=build/fuzz
mkdir -p $out/wireless-corpus $out/wireless-objects

flags=(-std=c++20 -O1 -gline-tables-only -fsanitize=fuzzer,address,undefined -fno-sanitize-recover=all)
objects=()
for source in tests/fuzz/wireless.cpp src/core/{room,services/wireless}/*.cpp src/base/compact.cpp; do
    objects+=("$out/wireless-objects/$(basename "$source").o")
    ccache clang++ "${flags[@]}" -D_GLIBCXX_ASSERTIONS -Isrc -Itests -c "$source" -o "${objects[-1]}"
done
# The libraries that a benchmark is linked with, in their order.
libraries=$(ninja -C build/release -t commands bench_room | sed -n '$s/.*bin\/bench_room \(.*\) && :/\1/p')
(cd build/release && clang++ "${flags[@]}" "${objects[@]/#/../../}" $libraries -o ../../$out/wireless)

/usr/bin/python3 -B tests/fuzz/wireless_seeds.py $out/wireless-corpus
$out/wireless -max_total_time="${1:-60}" -timeout=1 -rss_limit_mb=1024 -artifact_prefix=$out/ "${@:2}" $out/wireless-corpus
