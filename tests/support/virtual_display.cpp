/*
 * Starts a private Xvfb whose screen lives in a mapped file, points the environment at it, and
 * reads pixels straight from the map.
 */
#include "support/virtual_display.h"

#include <doctest/doctest.h>

#include "base/environment.h"
#include "base/files.h"
#include "support/kept_library.h"

VirtualDisplay::VirtualDisplay() {
    if (base::on_windows) return;
    keep_library_loaded("libX11.so.6");
    keep_library_loaded("libdbus-1.so.3");
    // Without a socket in the file system, a server that is killed leaves nothing behind.
    const std::string command = fmt::format(
        "exec Xvfb -displayfd 3 -noreset -nolisten unix -nocursor -screen 0 {}x{}x24 -fbdir . 3>number",
        width, height);
    // `exec` puts Xvfb in the shell's place, so the child held here is the server itself.
    server.emplace(
        *base::Child::start({.program = "sh", .args = {"-c", command}, .working_dir = folder.path}));
    std::string number;
    // The number counts only once its line feed is there; until then it may be half written.
    while (!number.ends_with('\n')) {
        REQUIRE_MESSAGE(!server->wait(std::chrono::milliseconds(10)), "Xvfb did not start");
        number = base::read_text_file(folder / "number").value_or("");
    }
    number.pop_back();
    dump = *base::FileMap::open(folder / "Xvfb_screen0");
    display.emplace("DISPLAY", ':' + number);
    driver.emplace("SDL_VIDEO_DRIVER", "x11");
}

Rgb VirtualDisplay::at(u32 x, u32 y) const {
    // A header and a colour table come first.
    const auto pixel = dump->bytes().last(width * height * 4).subspan((y * width + x) * 4);
    // The bytes lie as blue, green, red, unused.
    return {pixel[2], pixel[1], pixel[0]};
}
