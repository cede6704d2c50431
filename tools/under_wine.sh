#!/usr/bin/env bash
# under_wine.sh PROGRAM [ARGUMENT...]: runs a test of the Windows build. Wine's services inherit the output of whichever
# program starts them, and would hold a pipe open, and that test running, until the last test ends: they get a file.
output=$(mktemp)
trap 'cat "$output"; rm "$output"' EXIT

# Once in thousands of times Wine ends a program before it begins. One that began has said so.
for _ in 1 2 3; do
    # Under any other kind of locale, Wine refuses file names that are not ASCII.
    LC_ALL=C.UTF-8 wine "$@" >>"$output" 2>&1 && exit
    status=$?
    # What has not gone a second after its end, Wine kills.
    [ $status = 137 ] && grep -q '^\[doctest\] Status: SUCCESS!' "$output" && exit
    grep -q '^\[doctest\]' "$output" && exit $status
    echo "Wine did not begin it: status $status" >>"$output"
done
exit $status
