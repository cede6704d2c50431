#!/usr/bin/env bash
# build_debian_source.sh PACKAGE[=VERSION] SUITE PREFIX RECIPE [OPTION...]
# Makes a library that has no binary package for us from Debian's source package, with Debian's fixes, in PREFIX.
# RECIPE is cmake or configure, which get the options, or copy, which leaves the sources for our own build.
# Does nothing when that has been done before. The computer's own apt settings are only read.
set -euo pipefail
package=${1%%=*} suite=$2 prefix=$3 recipe=$4
[[ $1 == *=* ]] && wanted=$1 || wanted=$package/$suite
shift 4
# The prefix serves every build, whatever flags the first of them has.
unset CFLAGS CXXFLAGS LDFLAGS

mkdir -p "$(dirname "$prefix")"
exec 9>"$prefix.lock"
flock 9
[ ! -f "$prefix/complete" ] || exit 0

# Debian's archive of all past versions, as of a day when its suites had all that cmake/libraries.cmake names.
archive=http://snapshot.debian.org/archive/debian/20261030T000000Z/

# use_mirror ADDRESS: for the functions below. apt checks every file against the signed index.
use_mirror() {
    local options="signed-by=/usr/share/keyrings/debian-archive-keyring.gpg"
    # Its old indexes have expired.
    [ "$1" != "$archive" ] || options+=" check-valid-until=no"
    echo "deb-src [$options] $1 $suite main" >sources.list
    apt-get "${apt[@]}" -o APT::Update::Error-Mode=any update
}

# fetch_source PACKAGE=VERSION or PACKAGE/SUITE
fetch_source() {
    rm -rf ./*.dsc source
    apt-get "${apt[@]}" source --download-only --only-source "$1" && dpkg-source --no-check --extract ./*.dsc source
}

# A mirror whose index is older than its files has lost that revision's patches, but seldom the release.
fetch_release() {
    echo "The mirror lacks Debian's fixes for $package: building its release as it is." >&3
    local address file digest
    mkdir -p release source
    # In a folder of its own, as apt names only what is not there yet.
    read -r address file _ digest < <(cd release &&
        apt-get "${apt[@]}" source --print-uris --only-source "$package/$suite" |
        grep -E "\.orig\.tar\.[a-z0-9]+' ") || return
    /usr/lib/apt/apt-helper "${apt[@]}" download-file "${address//\'/}" "$work/release/$file" "$digest" &&
        tar -xf "release/$file" -C source --strip-components=1
}

fetch() {
    mkdir -p lists/partial cache
    local apt=(-qq -o "Dir::Etc::sourcelist=$work/sources.list" -o Dir::Etc::sourceparts=/dev/null
               -o "Dir::State::lists=$work/lists" -o "Dir::Cache=$work/cache" -o APT::Sandbox::User=root)
    local mirrors mirror
    # Debian's relatives have mirrors of their own, and others call theirs "debian" too: they lack its suites.
    mirrors=$({ apt-get indextargets --no-release-info --format '$(REPO_URI)'; echo http://deb.debian.org/debian/; } |
        awk '/\/debian\/$/ && !seen[$0]++')
    for mirror in $mirrors "$archive"; do
        use_mirror "$mirror" && fetch_source "$wanted" && return
    done
    # Not everybody reaches the archive.
    echo "Found no $wanted: taking what $suite has now." >&3
    for mirror in $mirrors; do
        use_mirror "$mirror" && { fetch_source "$package/$suite" || fetch_release; } && return
    done
    return 1
}

with_cmake() {
    cmake -S source -B build -G Ninja -DCMAKE_BUILD_TYPE=Release -DBUILD_SHARED_LIBS=OFF \
        -DCMAKE_INSTALL_PREFIX="$prefix" -DCMAKE_INSTALL_LIBDIR:PATH=lib "$@"
    cmake --build build
    cmake --install build
}

with_configure() {
    cd source
    ./configure --prefix="$prefix" "$@"
    make -j"${CMAKE_BUILD_PARALLEL_LEVEL:-$(nproc)}" install
}

with_copy() {
    cp -r source "$prefix"
}

finish() {
    if [ ! -f "$prefix/complete" ]; then
        tail -n 40 "$work/log" >&3
        echo "Could not build $package from Debian's suite $suite. In a Debian 12 or 13 container it works." >&3
    fi
    rm -rf "$work"
}

if ! { command -v apt-get && command -v dpkg-source; } >/dev/null; then
    echo "$package comes from Debian's sources, which need apt-get and dpkg-source. Build in a Debian container." >&2
    exit 1
fi
echo "Building $package from Debian's source package (once)" >&2
work=$(mktemp -d)
exec 3>&2 >"$work/log" 2>&1
trap finish EXIT
cd "$work"
rm -rf "$prefix"
fetch
"with_$recipe" "$@"
touch "$prefix/complete"
