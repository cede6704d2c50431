#!/usr/bin/env bash
# build_debian_source.sh PACKAGE SUITE PREFIX [CMAKE OPTION...]
# Builds a library that has no binary package for us from Debian's source package, and installs it into PREFIX.
# Does nothing when that has been done before. The computer's own apt settings are only read.
set -euo pipefail
package=$1 suite=$2 prefix=$3
shift 3

mkdir -p "$(dirname "$prefix")"
exec 9>"$prefix.lock"
flock 9
[ ! -f "$prefix/complete" ] || exit 0

work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
mkdir -p lists/partial cache source
echo "Building $package from Debian's source package (once)" >&2

mirror=$(apt-get indextargets --no-release-info --format '$(REPO_URI)' | grep '/debian/$' | sed -n 1p)
echo "deb-src [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $mirror $suite main" >sources.list
apt=(-qq -o "Dir::Etc::sourcelist=$work/sources.list" -o Dir::Etc::sourceparts=/dev/null
     -o "Dir::State::lists=$work/lists" -o "Dir::Cache=$work/cache" -o APT::Sandbox::User=root)
apt-get "${apt[@]}" update

read -r address file _ digest < <(apt-get "${apt[@]}" source --print-uris --only-source "$package/$suite" |
    grep -E "\.orig\.tar\.[a-z0-9]+' ")
/usr/lib/apt/apt-helper "${apt[@]}" download-file "${address//\'/}" "$work/$file" "$digest"
tar -xf "$file" -C source --strip-components=1

if ! { cmake -S source -B build -G Ninja -DCMAKE_BUILD_TYPE=Release -DBUILD_SHARED_LIBS=OFF \
           -DCMAKE_INSTALL_PREFIX="$prefix" -DCMAKE_INSTALL_LIBDIR=lib "$@" &&
       cmake --build build && cmake --install build; } >log 2>&1; then
    tail -n 40 log >&2
    exit 1
fi
touch "$prefix/complete"
