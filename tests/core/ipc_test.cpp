// Requests: the service manager, routing by name, and the answers when no service knows a command.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "support/bare_console.h"
#include "support/log_capture.h"
#include "support/svc_numbers.h"

using namespace core;

namespace {

using Words = std::vector<u32>;

// The name travels as two words of four bytes, with its length apart from them. The view must hold
// at least eight bytes, since both words are loaded whatever the length says.
std::string session_name(BareConsole& console, std::string_view eight_bytes, u32 length) {
    const u8* bytes = base::bytes_of(eight_bytes).data();
    const Words reply =
        console.request("srv:", {0x00050100, base::load<u32>(bytes), base::load<u32>(bytes + 4), length});
    // The handle can't be known beforehand, so the reply's last word is compared with itself; the
    // other words and the reply's length are what is checked.
    REQUIRE(reply == Words{0x00050042, 0, 0x10, reply.back()});
    return console.kernel.resolve<ClientSession>(reply.back())->name;
}

} // namespace

TEST_CASE("the service manager opens a session for any name, byte for byte") {
    using namespace std::string_literals;
    BareConsole console;
    CHECK(session_name(console, "fs:USER\0"s, 7) == "fs:USER");
    // A length of 8 keeps the trailing NUL, which makes this another name than the one before. A
    // length beyond 8 is cut to the eight bytes that were sent.
    CHECK(session_name(console, "fs:USER\0"s, 8) == "fs:USER\0"s);
    CHECK(session_name(console, "gsp::Gpu", 0xFFFFFFFF) == "gsp::Gpu");
    CHECK(session_name(console, "gsp::Gpu", 0) == "");
    // 0xFF can't occur in UTF-8, so it turns into the replacement character.
    CHECK(session_name(console, "a\xFF------", 2) == "a\uFFFD");
}

TEST_CASE("the service manager's other commands") {
    BareConsole console;
    CHECK(console.request("srv:pm", {0x00010002}) == Words{0x00010040, 0});
    CHECK(console.request("srv:", {0x000E00C0}) == Words{0x000E0080, 0, 1});
    // Each call gives a handle of its own, one higher than the last.
    for (const Handle handle : {0x10000u, 0x10001u}) {
        CHECK(console.request("srv:", {0x00020000}) == Words{0x00020042, 0, 0x10, handle});
        CHECK(console.kernel.resolve<Semaphore>(handle)->maximum == 16);
    }

    console.system.srv.pending_notifications = {5, 6};
    // Notifications are taken from the back, 6 before 5, and an empty list gives 0.
    for (const u32 id : {6, 5, 0}) CHECK(console.request("srv:", {0x000B0000}) == Words{0x000B0080, 0, id});
    CHECK(console.system.ipc.unhandled_commands.empty());
}

TEST_CASE("an unknown command succeeds with zeros, and is logged once for each service") {
    BareConsole console;
    const LogCapture log;
    // Service names are told apart by case, so this makes two services, with the first asked
    // twice.
    for (const char* service : {"SRV:", "SRV:", "srv:"}) {
        // The header announces two parameters, and just those are logged. The reply clears the
        // buffer up to word 7, while word 8 keeps what the title put there.
        CHECK(console.request(service, {0x00030080, 1, 0xAB, 3, 4, 5, 6, 7, 8}) == Words{0x00030040, 0});
        CHECK(console.command_buffer()[7] == 0);
        CHECK(console.command_buffer()[8] == 8);
    }
    CHECK(log.messages() ==
          std::vector<std::string>{"unimplemented SRV: command 0x0003(0x00000001, 0x000000AB)",
                                   "unimplemented srv: command 0x0003(0x00000001, 0x000000AB)"});
    // The repeated command is counted again although it isn't logged again.
    CHECK(console.system.ipc.unhandled_commands.at({"SRV:", 3}) == 2);
}

TEST_CASE("an unknown command of a network service fails") {
    BareConsole console;
    const LogCapture log;
    // The result depends on the service, not on the command, and the reply has no words besides
    // it. Asking twice still logs one line.
    CHECK(console.request("nim:aoc", {0x7FFF0000}) == Words{0x7FFF0040, 0xC8809C0C});
    CHECK(console.request("nim:aoc", {0x7FFF0000}) == Words{0x7FFF0040, 0xC8809C0C});
    CHECK(console.request("nwm::UDS", {0x7FFF0000}) == Words{0x7FFF0040, 0xC9411002});
    CHECK(console.request("soc:U", {0x000200C2, 2, 1, 0, 0x20, 0}) == Words{0x00020040, 0xC8809C0C});
    CHECK(console.request("dlp:FKCL", {0x00010082}) == Words{0x00010040, 0xC9411002});
    CHECK(log.count(
              "network service nim:aoc command 0x7FFF: no network, replying NOT_CONNECTED (0xC8809C0C)") ==
          1);
}

TEST_CASE("an unknown command of a service that hands out events or buffers fails too") {
    BareConsole console;
    const LogCapture log;
    // A success without data would leave the title waiting on an event or reading a buffer that it
    // never got, so these services answer with an error of their own.
    CHECK(console.request("mvd:STD", {0x00010082, 1, 2}) == Words{0x00010040, 0xD8C003F4});
    CHECK(console.request("cecd:s", {0x00020042, 3}) == Words{0x00020040, 0xC8810BEF});
    CHECK(log.messages() ==
          std::vector<std::string>{"unimplemented mvd:STD command 0x0001(0x00000001, 0x00000002)",
                                   "unimplemented cecd:s command 0x0002(0x00000003)"});
}
