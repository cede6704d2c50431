#!/usr/bin/env bash
# under_wine.sh PROGRAM [ARGUMENT...]: runs a test of the Windows build. Wine's services inherit the output of whichever
# program starts them, and would hold a pipe open, and that test running, until the last test ends: they get a file.
output=$(mktemp)
trap 'cat "$output"; rm "$output"' EXIT
# Under any other kind of locale, Wine refuses file names that are not ASCII.
LC_ALL=C.UTF-8 wine "$@" >"$output" 2>&1
