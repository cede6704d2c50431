#!/usr/bin/env bash
# build_debian_source.sh PACKAGE SUITE PREFIX RECIPE [OPTION...]
# Makes a library that has no binary package for us from Debian's source package, with Debian's fixes, in PREFIX.
# RECIPE is cmake or configure, which get the options, or copy, which leaves the sources for our own build.
# Does nothing when that has been done before. The computer's own apt settings are only read.
set -euo pipefail
package=$1 suite=$2 prefix=$3 recipe=$4
shift 4
# The prefix serves every build, whatever flags the first of them has.
unset CFLAGS CXXFLAGS LDFLAGS

mkdir -p "$(dirname "$prefix")"
exec 9>"$prefix.lock"
flock 9
[ ! -f "$prefix/complete" ] || exit 0

fetch() {
    mkdir -p lists/partial cache
    local apt=(-qq -o "Dir::Etc::sourcelist=$work/sources.list" -o Dir::Etc::sourceparts=/dev/null
               -o "Dir::State::lists=$work/lists" -o "Dir::Cache=$work/cache" -o APT::Sandbox::User=root)
    local mirrors mirror keyring=/usr/share/keyrings/debian-archive-keyring.gpg
    # Debian's relatives have mirrors of their own, and others call theirs "debian" too: they lack its suites.
    mirrors=$(apt-get indextargets --no-release-info --format '$(REPO_URI)' | awk '/\/debian\/$/ && !seen[$0]++')
    for mirror in $mirrors http://deb.debian.org/debian/; do
        echo "deb-src [signed-by=$keyring] $mirror $suite main" >sources.list
        apt-get "${apt[@]}" -o APT::Update::Error-Mode=any update && break
    done || return 1
    # apt checks every file against the signed index.
    if apt-get "${apt[@]}" source --download-only --only-source "$package/$suite"; then
        dpkg-source --no-check --extract ./*.dsc source
        return
    fi

    # A mirror whose index is older than its files has lost that revision's patches, but seldom the release.
    echo "The mirror lacks Debian's fixes for $package: building its release as it is." >&3
    mkdir release source
    cd release
    local address file digest
    read -r address file _ digest < <(apt-get "${apt[@]}" source --print-uris --only-source "$package/$suite" |
        grep -E "\.orig\.tar\.[a-z0-9]+' ")
    /usr/lib/apt/apt-helper "${apt[@]}" download-file "${address//\'/}" "$PWD/$file" "$digest"
    tar -xf "$file" -C ../source --strip-components=1
    cd ..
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
