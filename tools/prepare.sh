# Shared by ./run, ./test, tools/lint.sh and .ci/run: installs what is missing and builds. Everything it says goes to
# standard error, so that standard output is the program's alone.
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# install_packages LIST...: the packages of tools/packages/LIST.txt that this computer lacks.
install_packages() {
    if ! command -v dpkg-query >/dev/null; then
        echo "This is not Debian. Build in a Debian 12 or 13 container, or install the likes of" \
            "$root/tools/packages/*.txt, apt and dpkg-dev yourself." >&2
        return
    fi
    local list wanted missing as_root=()
    wanted=$(for list; do grep -v '^#' "$root/tools/packages/$list.txt"; done | sort -u)
    missing=$(comm -23 <(echo "$wanted") \
        <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p' | sort -u))
    [ -n "$missing" ] || return 0
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    echo "Installing" $missing >&2
    "${as_root[@]}" apt-get update -qq >&2
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends $missing >&2 || {
        echo "A Debian 12 or 13 container has all of these packages: build there." >&2
        return 1
    }
}

# build PRESET [TARGET...]
build() {
    local preset=$1
    shift
    [ -f "$root/build/$preset/build.ninja" ] || cmake -S "$root" --preset "$preset" --log-level=WARNING >&2
    ninja -C "$root/build/$preset" "$@" >&2
}

# run_tests PRESET [FILTER]
run_tests() {
    # Wine has no Vulkan without a display. With one, its debugger would wait for a click after a test of crashes.
    local display=()
    [ "$1" != windows ] || display=(xvfb-run --auto-servernum --server-args="-screen 0 1280x1024x24")
    WINEDEBUG=-all,err+all WINEDLLOVERRIDES=winedbg.exe=d "${display[@]}" ctest --test-dir "$root/build/$1" \
        --parallel "$(nproc)" --output-on-failure --no-tests=error --tests-regex "${2:-.}"
}
