// The services' replies, word for word, where they depend on what happened before.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "core/services/shared_font/glyphs.h"
#include "support/bare_console.h"
#include "support/log_capture.h"
#include "support/sandbox.h"
#include "support/svc_numbers.h"

using namespace core;

namespace {

using Words = std::vector<u32>;
using Bytes = std::vector<u8>;

// Inputs and shared blocks start at this address. Tests that need an input and a reply's buffer at
// the same time receive the reply further up, at 0x100 or 0x2000 bytes past it.
constexpr u32 buffer = BareConsole::scratch;
constexpr u64 dlc_id = 0x0004008C00012300;

/// Makes a shared block of the start of the scratch memory.
Handle share_scratch(BareConsole& console, u32 size) {
    // The physical address is the one where the region holding `buffer` begins, so the block
    // matches the scratch memory only as long as `buffer` is the first address of that region.
    const u32 physical = find_region(console.memory, buffer)->physical_address;
    return console.kernel.create_object(SharedMemory{"scratch", buffer, size, physical}, "scratch").handle;
}

/// Starts a library applet with the start of the scratch memory as its argument.
void start_applet(BareConsole& console, u32 applet, u32 size, Handle memory = 0, u32 address = buffer) {
    // The applet's answer arrives through this receive buffer, so callers look for its fields at
    // `buffer` + 0x2000 plus the field's offset. It lies clear of the argument at `buffer`.
    console.set_receive_buffer(buffer + 0x2000, 0x1000);
    // A header holds the command in its upper half, the count of plain words from bit 6 and the
    // count of translated words in the low bits: 0x001E0084 is command 0x1E with two plain words
    // and four translated ones. The last pair describes a static buffer, with the size from bit 14
    // and type 2, so 4 bytes give 0x10002. The header must agree with the number of words that
    // follow it.
    REQUIRE(console.request("APT:U", {0x001E0084, applet, size, 0, memory, size << 14 | 2, address}) ==
            Words{0x001E0040, 0});
}

} // namespace

// The rows run from top to bottom and build on each other, so moving, adding or removing one can
// change the right reply of those after it.
TEST_CASE("replies that depend on state") {
    // This lies past the 0x40 bytes at `buffer` + 0x100 that receive replies, so a reply's buffer
    // cannot disturb what a command writes here.
    constexpr u32 output = buffer + 0x200;
    struct Exchange {
        std::string_view service;
        Words request, reply;
        /// What the title finds at `output`, if the command writes there.
        Words written = {};
    };
    // Replies repeat a command where its answer should change. Query 0x0009 of APT gives 0, then 1
    // once 0x0018 has prepared an applet. Command 0x000E shows the waiting parameter without
    // taking it, since 0x000F still finds one to cancel, and only then does 0x000E fail. The sound
    // pipe holds 32 bytes after the start: a read of 0x1000A counts only the low half and takes
    // 10, which leaves 22. The three bytes that boss:U takes from `buffer` come back through
    // boss:P as 0x030201, with zeros up to the 12 bytes asked for.
    const Exchange exchanges[] = {
        {"APT:U", {0x000D0080}, {0x000D0040, 0xC8A0CFFC}},
        {"APT:A", {0x00090040, 0x400}, {0x00090080, 0, 0}},
        {"APT:U", {0x00180040, 0x405}, {0x00180040, 0}},
        {"APT:S", {0x00090040, 0x400}, {0x00090080, 0, 1}},
        {"APT:U", {0x001E0084, 0x405, 8, 0, 0, 6 << 14 | 2, buffer}, {0x001E0040, 0}},
        {"APT:U", {0x000E0080}, {0x000E0104, 0, 0x405, 10, 6, 0x10, 0, 6 << 14 | 2, buffer + 0x100}},
        {"APT:U", {0x000F0100}, {0x000F0080, 0, 1}},
        {"APT:U", {0x000E0080}, {0x000E0040, 0xC8A0CFFC}},
        {"APT:U", {0x00400042, 3, 3 << 14 | 2, buffer}, {0x00400040, 0}},
        {"APT:U", {0x00410040, 100}, {0x00410082, 0, 3, 3 << 14 | 2, buffer + 0x100}},
        {"APT:U", {0x00350080, 0x300, 0x20}, {0x00350100, 0, 0, 0, 0}},
        {"APT:U", {0x004F0080, 1, 30}, {0x004F0040, 0}},
        {"APT:U", {0x00500040}, {0x00500080, 0, 30}},
        {"APT:U", {0x01030000}, {0x01030080, 0, 2}},
        {"cfg:u", {0x00050000}, {0x00050080, 0, 2}},
        {"cfg:i", {0x00040000}, {0x00040080, 0, 0}},
        {"cfg:u", {0x00090040, 110}, {0x00090080, 0, 'G' | 'B' << 8}},
        {"cfg:u", {0x00090040, 111}, {0x00090040, 0xD90103FA}},
        {"cfg:u", {0x000A0040, 'J' | 'P' << 8}, {0x000A0080, 0, 1}},
        {"cfg:u", {0x000A0040, 'J'}, {0x000A0040, 0xD90103FA}},
        {"cfg:i", {0x08010082, 4, 0x000A0002, 0, output}, {0x08010040, 0}, {2}},
        {"frd:u", {0x00070000}, {0x000700C0, 0, 0x02006E02, 2}},
        {"frd:u", {0x00090000}, {0x000901C0, 0, 0x006C0050, 0x00790061, 0x00720065, 0, 0, 0}},
        {"frd:u", {0x00220040, 5}, {0x002200C0, 0, 0, 0}},
        {"hid:USER",
         {0x00160000},
         {0x00160180, 0, 0x1A2C0000, 0x0000E5D4, 0xE5D41A2C, 0x1A2C0000, 0x0000E5D4}},
        {"nfc:u", {0x00050040}, {0x00050040, 0}},
        {"nfc:m", {0x000D0000}, {0x000D0080, 0, 2}},
        {"cecd:u", {0x000C0040}, {0x000C0040, 0}},
        {"cecd:u", {0x000E0000}, {0x000E0080, 0, 1}},
        {"cecd:u", {0x000B0040, 1}, {0x000B0040, 0}},
        {"cecd:u", {0x000E0000}, {0x000E0080, 0, 1}},
        {"cecd:u", {0x00120104}, {0x00120040, 0xC8810BEF}},
        {"ndm:u", {0x000D0040, 2}, {0x000D0080, 0, 3}},
        {"boss:U", {0x000B00C2, 3, 0, 0, 0x3A, buffer}, {0x000B0042, 0, 0x3A, buffer}},
        {"boss:U", {0x003500C2, 3, 0, 0, 0x3A, buffer}, {0x00350042, 0, 0x3A, buffer}},
        {"boss:P", {0x00160082, 0x36, 12, 0xCC, output}, {0x00160082, 0, 12, 0xCC, output}, {0x030201, 0, 0}},
        {"boss:U", {0x00200002, 0xAA, 0xBB}, {0x00200102, 0, 0, 0, 0, 0xAA, 0xBB}},
        // The low half of SplitMix64's well-known first number for the seed 0.
        {"ssl:C", {0x00110042, 4, 0x4C, output}, {0x00110042, 0, 0x4C, output}, {0x7B1DCDAF}},
        {"ps:ps", {0x000D0042, 4, 0x4C, output}, {0x000D0042, 0, 0x4C, output}, {0x7B1DCDAF}},
        {"ptm:u", {0x00070000}, {0x00070080, 0, 5}},
        {"ir:USER", {0x000D0042, 2, 0, buffer}, {0x000D0040, 0xC8A10C0D}},
        {"dsp::DSP", {0x00010040}, {0x00010080, 0, 1}},
        {"dsp::DSP", {0x00170040, 0x2000}, {0x00170040, 0}},
        {"dsp::DSP", {0x00080000}, {0x00080080, 0, 0}},
        {"dsp::DSP", {0x000D0082, 2, 4, 0, buffer + 0x300}, {0x000D0040, 0}},
        {"dsp::DSP", {0x00010040}, {0x00010080, 0, 0}},
        {"dsp::DSP", {0x00080000}, {0x00080080, 0, 0x2000}},
        {"dsp::DSP", {0x001000C0, 2, 0, 0x1000A}, {0x00100082, 0, 10, 10 << 14 | 2, buffer + 0x100}},
        {"dsp::DSP", {0x000F0080, 2}, {0x000F0080, 0, 22}},
        {"dsp::DSP", {0x000E00C0, 8, 0, 10}, {0x000E0082, 0, 0, 2, buffer + 0x100}},
    };
    // The rows of one service are a conversation with a console of its own.
    std::optional<BareConsole> console;
    // It starts empty, which matches no service's family, so the first row creates the console
    // before anything uses it.
    std::string_view last_family;
    for (const auto& [service, request, reply, written] : exchanges) {
        INFO(fmt::format("{} {:08X}", service, request[0]));
        // Only the part before the first colon counts: APT:U, APT:A and APT:S give "APT" and share
        // one console, as cfg:u and cfg:i do, while "dsp::DSP" gives "dsp".
        const std::string_view family = service.substr(0, service.find(':'));
        // The exchange stores the new family and returns the old one for the comparison. Only
        // neighbouring rows are compared, so rows of a family that are split by another service
        // would start again with a fresh console.
        if (std::exchange(last_family, family) != family) {
            console.emplace(BootConfig{.new3ds = true, .region = ConsoleRegion::europe, .language = 2});
            console->write_bytes(buffer, {1, 2, 3, 4});
            console->set_receive_buffer(buffer + 0x100, 0x40);
        }
        CHECK(console->request(service, request) == reply);
        // A row without `written` reads no words and compares two empty lists, so only its reply
        // is checked.
        CHECK(console->read_words(output, written.size()) == written);
    }
}

// Each request must both answer and signal its event, because a title that waits on the event
// would otherwise hang. The ac:i row shows that the event is signaled even where the result is 0
// and not an error.
TEST_CASE("what cannot begin without a network ends at once, and wakes whoever waits for it") {
    struct Case {
        const char* service;
        Words request;
        u32 event_word, result;
    };
    // `event_word` is the index in the request where the event's handle belongs. In the ac rows,
    // words 1 and 2 are the process id and its descriptor, word 3 announces a handle and word 4 is
    // the handle itself.
    for (const auto& [service, words, event_word, result] :
         {Case{"ac:u", {0x00040006, 0x20, 0, 0, 0, 0x200 << 14 | 1 << 10 | 2, buffer}, 4, 0xC8809C0C},
          Case{"ac:i", {0x00080004, 0x20, 0, 0, 0}, 4, 0},
          Case{"frd:u", {0x00030002, 0, 0}, 2, 0xC8809C0C}}) {
        BareConsole console;
        const NewObject event = console.kernel.create_object(Event{.name = "over"}, "over");
        // The handle exists only once this round's console does, so the row holds a 0 in its place
        // and a copy is filled in.
        Words request = words;
        request[event_word] = event.handle;
        // The reply keeps the command number and has one plain word, the result: 0x00040006
        // becomes 0x00040040.
        CHECK(console.request(service, request) == Words{(words[0] & 0xFFFF0000) | 0x40, result});
        CHECK(console.kernel.objects.get<Event>(event.id)->signaled);
    }

    BareConsole console;
    // The state is read before and after the task is started, and goes from 0 to 7 in the reply's
    // third word. The event is fetched before the start, so the title can already be waiting on
    // it.
    CHECK(console.request("boss:U", {0x00210082})[2] == 0);
    const Handle finished = console.request("boss:U", {0x001F0000})[3];
    console.request("boss:U", {0x001D0042, 8, 0, buffer});
    CHECK(console.kernel.resolve<Event>(finished)->signaled);
    CHECK(console.request("boss:U", {0x00210082})[2] == 7);
}

// Each command must fill exactly its own size with zeros and leave the rest of the title's memory
// alone.
TEST_CASE("a reply that is a buffer fills the title's") {
    const std::tuple<const char*, Words, u32> requests[] = {{"ac:u", {0x00010000}, 0x200},
                                                            {"ac:u", {0x002D0082, 1, 2}, 0x200},
                                                            {"frd:u", {0x00080000}, 0x12C},
                                                            {"frd:u", {0x001C0042, 3}, 24}};
    for (const auto& [service, request, size] : requests) {
        BareConsole console;
        // The filler makes both mistakes visible: a byte that should have become zero stays 0xEE,
        // and a byte written past the end loses its 0xEE.
        console.write_bytes(buffer, Bytes(0x400, 0xEE));
        console.set_receive_buffer(buffer, 0x300);
        // The low bits 0x42 mean one plain word, the result, and two translated ones, the
        // descriptor and address of the buffer.
        const u32 header = (request[0] & 0xFFFF0000) | 0x42;
        CHECK(console.request(service, request) == Words{header, 0, size << 14 | 2, buffer});
        Bytes expected(size);
        // The fill value applies only to the bytes that are added, so for a size of 24 this gives
        // 24 zeros followed by 1000 bytes of 0xEE.
        expected.resize(0x400, 0xEE);
        CHECK(console.read_bytes(buffer, 0x400) == expected);
    }
}

TEST_CASE("a console speaks the language that its region knows") {
    struct Case {
        ConsoleRegion region;
        u8 wanted, spoken, country;
    };
    constexpr u8 japanese = 0, english = 1, french = 2, german = 3;
    // A language that the region lacks is replaced by the region's own: French becomes Japanese in
    // Japan and German becomes English in America. French in America and German in Europe are
    // kept.
    for (const auto& [region, wanted, spoken, country] :
         {Case{ConsoleRegion::japan, french, japanese, 1}, Case{ConsoleRegion::america, german, english, 49},
          Case{ConsoleRegion::america, french, french, 49},
          Case{ConsoleRegion::europe, german, german, 110}}) {
        BareConsole console({.region = region, .language = wanted});
        // One byte of language goes to `buffer` and four bytes of country block to `buffer` + 4.
        // The country is the highest byte of its block, which puts it at index 7 of the eight
        // bytes read back.
        console.request("cfg:u", {0x00010082, 1, 0x000A0002, 0, buffer});
        console.request("cfg:u", {0x00010082, 4, 0x000B0000, 0, buffer + 4});
        CHECK(console.read_bytes(buffer, 8) == Bytes{spoken, 0, 0, 0, 0, 0, 0, country});
        // The friend service must agree with the configuration. It packs region, country and
        // language into one word, so German in Europe gives 0x03006E02, where 0x6E is country 110.
        CHECK(console.request("frd:u", {0x00070000})[2] ==
              (static_cast<u32>(region) | country << 8 | spoken << 24));
    }
}

TEST_CASE("a configuration block gets what fits and zeros, whatever its size") {
    BareConsole console(
        {.region = ConsoleRegion::europe, .nickname = "Zoë Longname", .console_id = 0x1122334455667788});
    // The size asked for decides how much is overwritten. Five bytes of the console id take
    // 0x55667788 and then 0x44, and three filler bytes survive. The nickname is cut to ten UTF-16
    // units, "Zoë Longna", and the rest of its 0x1C bytes are zeros. A size of 0 writes nothing,
    // and a size of 0xFFFFFFFF must still succeed, with zeros after the data.
    const std::tuple<u32, u32, Words> blocks[] = {
        {0x00050005, 10, {0x42780000, 0x43908000, 0xEEEE0000}},
        {0x00090000, 5, {0x55667788, 0xEEEEEE44}},
        {0x000A0000, 0x1C, {0x006F005A, 0x002000EB, 0x006F004C, 0x0067006E, 0x0061006E, 0, 0, 0xEEEEEEEE}},
        {0x000B0000, 4, {0x6E000000}},
        {0x000A0002, 0, {0xEEEEEEEE}},
        {0x00070001, 0xFFFFFFFF, {1, 0, 0}},
    };
    for (const auto& [block, size, expected] : blocks) {
        console.write_bytes(buffer, Bytes(0x40, 0xEE));
        CHECK(console.request("cfg:u", {0x00010082, size, block, 0, buffer}) == Words{0x00010040, 0});
        CHECK(console.read_words(buffer, expected.size()) == expected);
    }
}

TEST_CASE("the keyboard's labels, limits and results") {
    struct Case {
        u32 last_button, pressed;
        std::vector<std::string> labels;
        u32 result;
    };
    // Results number the buttons through the layouts in turn: 0 for a single button, 1 and 2 for a
    // pair, 3 to 5 for three. So the second of three gives 4. A `last_button` of 9 is held to
    // three buttons, and a press of 5 with one button still gives 0.
    for (const auto& [last_button, pressed, labels, result] :
         {Case{0, 5, {"Y"}, 0}, Case{1, 0, {"Cancel", "Y"}, 1}, Case{9, 1, {"Cancel", "I Forgot", "Y"}, 4}}) {
        BareConsole console;
        // The configuration sits apart from `buffer`, because the first 8 bytes there are the
        // shared block that receives the text.
        const u32 config = buffer + 0x1000;
        bus_write32(console.memory, config + 4, last_button);
        // Each label takes 34 bytes, so this is the third slot. The last button shown takes its
        // label from that slot, however many there are: a single button reads "Y". The empty slots
        // get the standard labels "Cancel" and "I Forgot".
        console.write_bytes(config + 0x26 + 2 * 34, {'Y'});
        start_applet(console, 0x401, 0x100, share_scratch(console, 8), config);
        CHECK(console.system.apt.keyboard.value().request.buttons == labels);

        // The text needs five UTF-16 units, as the emoji is a surrogate pair, but the shared block
        // has 8 bytes. Three units and the closing zero fit, so "bc" is dropped.
        keyboard_applet_answer(console.system, "🎮abc", pressed);
        CHECK(console.request("APT:U", {0x000D0080})[4] == 332);
        // These are the last five words of the answer, since 0x138 + 20 is 332. The final one is
        // the text's length in UTF-16 units after the cut, 3.
        CHECK(console.read_words(buffer + 0x2138, 5) == Words{result, 0, 0, 0, 3});
        // Little-endian words hold two units each: 0xD83C and 0xDFAE form the emoji, then come 'a'
        // and the closing zero.
        CHECK(console.read_words(buffer, 2) == Words{0xDFAED83C, 'a'});
    }
}

TEST_CASE("the keyboard's number pad takes digits and the keys that the title names") {
    // The last text is a full-width digit, which the number pad must refuse although it looks like
    // a 1.
    const std::string texts[] = {"", "10", "-1.5", "ten", "1,5", "１"};
    // It returns one letter for each text in order, 'y' if the keyboard would take it. Every call
    // uses a new console, so no keys are left over from the call before.
    const auto accepted = [&](std::initializer_list<u16> extra_keys, u32 kind) {
        BareConsole console;
        bus_write32(console.memory, buffer, kind);
        u32 place = buffer + 0x8C;
        // The exchange hands out the current place and moves on by one 16-bit key. The list needs
        // no explicit end, as the memory after it is still zero.
        for (const u16 key : extra_keys) bus_write(console.memory, std::exchange(place, place + 2), key);
        start_applet(console, 0x401, 0x100);
        std::string answers;
        for (const std::string& text : texts)
            answers += keyboard_text_acceptable(console.system.apt.keyboard->request, text) ? 'y' : 'n';
        return answers;
    };
    CHECK(accepted({}, 2) == "yynnnn");
    // The two named keys admit "-1.5" but not "1,5", whose comma was not named.
    CHECK(accepted({'.', '-'}, 2) == "yyynnn");
    // With keyboard kind 0 the same list of keys restricts nothing.
    CHECK(accepted({'.', '-'}, 0) == "yyyyyy");
}

TEST_CASE("the Mii selector's answer carries its checksum; a prepared applet lends capture memory") {
    BareConsole console;
    start_applet(console, 0x402, 4);
    // The answer waits as soon as the applet has started. Unlike the keyboard, no call in between
    // has to supply it.
    CHECK(console.request("APT:U", {0x000D0080})[4] == 132);
    CHECK(console.read_bytes(buffer + 0x2000 + 0x6A, 2) == Bytes{0x77, 0x51}); // Python's binascii.crc_hqx

    console.request("APT:U", {0x00180040, 0x405});
    // Sizes are rounded up to whole pages, so 0x1001 becomes 0x2000. A size of 0 also gets 0x2000,
    // and 0xFFFFFFFF gets no block at all, which the check below sees as 0.
    for (const auto& [asked, given] : {std::pair{0xFFFFFFFFu, 0u}, {0x1001u, 0x2000u}, {0u, 0x2000u}}) {
        bus_write32(console.memory, buffer, asked);
        console.request("APT:U", {0x000C0104, 0x300, 0x405, 2, 4, 0, 0, 4 << 14 | 2, buffer});
        // The seventh word of the reply is the handle that comes with the parameter. If it names
        // no shared memory, `block` is null and must not be read.
        const auto* block = console.kernel.resolve<SharedMemory>(console.request("APT:U", {0x000D0080})[6]);
        CHECK((block ? block->size : 0) == given);
    }
}

TEST_CASE("a title comes back from the home menu and the console's own programs, and from no applet") {
    constexpr u32 home_menu = 0x101, browser = 0x114;
    BareConsole console;
    console.set_receive_buffer(buffer + 0x100, 0x40);
    const auto parameter = [&] { return console.request("APT:U", {0x000D0080}); };
    // Both signals must bring the same kind of answer from the home menu: signal 3 with a shared
    // memory block attached.
    for (const u32 signal : {2, 16}) {
        console.request("APT:U", {0x000C0104, 0x300, home_menu, signal, 4, 0, 0, 4 << 14 | 2, buffer});
        const Words answer = parameter();
        CHECK((answer[2] == home_menu && answer[3] == 3));
        CHECK(console.kernel.resolve<SharedMemory>(answer[6]));
    }
    console.request("APT:U", {0x001F0084, browser, 0, 0, 0, 2, 0});
    // Nothing but the signal comes back: the size is 0, the handle after descriptor 0x10 is 0, and
    // descriptor 2 is a static buffer of no bytes.
    CHECK(parameter() == Words{0x000D0104, 0, browser, 10, 0, 0x10, 0, 2, buffer + 0x100});
    console.request("APT:U", {0x002C0044, 0, 0, 0, 2, 0});
    CHECK(parameter() == Words{0x000D0104, 0, home_menu, 11, 0, 0x10, 0, 2, buffer + 0x100});

    console.request("APT:U", {0x00160040, 0x401});
    console.request("APT:U", {0x003B0040, 0});
    // In the table of replies this query gave 1 after an applet was prepared. Here it must give 0,
    // because 0x003B follows the preload.
    CHECK(console.request("APT:U", {0x00090040, 0x400}) == Words{0x00090080, 0, 0});

    // The reply has no buffer descriptor, yet one byte of output arrives in the receive buffer.
    // The 0xEE behind it shows that no second byte is written.
    console.write_bytes(buffer + 0x100, {0, 0xEE});
    CHECK(console.request("APT:U", {0x004B00C2, 6, 0, 1, 2, 0}) == Words{0x004B0080, 0, 0});
    CHECK(console.read_bytes(buffer + 0x100, 2) == Bytes{1, 0xEE});
}

TEST_CASE("a font dump in the data folder is used when it is one, and mapped once") {
    const TempFolder data;
    REQUIRE(base::write_file(data / "shared_font.bin", Bytes(0x200)));
    BareConsole without_dump({.data_dir = data.path});
    const u32 stand_in = without_dump.request("APT:U", {0x00440000}).at(2);
    CHECK(base::text_of(without_dump.read_bytes(stand_in + 0x80, 4)) == "CFNU");

    BareConsole console({.data_dir = data.path});
    // The dump's pointers are built for 0x12340000, an address of the test's choosing, so they
    // show whether the service changed them.
    auto dump = build_cfnt_image(0x12340000, build_bitmap_font());
    dump[0] = 1;
    REQUIRE(base::write_file(data / "shared_font.bin", dump));
    const Words reply = console.request("APT:U", {0x00440000});
    REQUIRE(reply.size() == 5);
    // Apart from this byte, which goes from 1 to 2, the title must read the dump unchanged,
    // pointers included.
    dump[0] = 2;
    CHECK(console.read_bytes(reply[2], dump.size()) == dump);
    // A second request must return the same address and not map another copy.
    CHECK(console.request("APT:U", {0x00440000})[2] == reply[2]);
}

TEST_CASE("a service keeps its objects when the title closes the handles, and gives new ones") {
    // The last number is how many handles end the reply, for example six for hid:USER. It must
    // match the service's reply, or other words would be closed as handles.
    const std::tuple<const char*, u32, size_t> requests[] = {
        {"srv:", 0x00020000, 1},  {"hid:USER", 0x000A0000, 6}, {"gsp::Gpu", 0x00130042, 1},
        {"APT:U", 0x00010040, 1}, {"APT:U", 0x00020080, 2},    {"APT:U", 0x00440000, 1},
    };
    for (const auto& [service, header, count] : requests) {
        INFO(fmt::format("{} {:08X}", service, header));
        BareConsole console;
        // It returns the identities of the objects and not the handles, which may differ from one
        // request to the next.
        const auto open_and_close = [&] {
            const Words reply = console.request(service, {header, 0});
            std::vector<ObjectId> objects;
            for (const Handle handle : std::span(reply).last(count))
                objects.push_back(console.kernel.handles.close(console.kernel.objects, handle).value());
            return objects;
        };
        const auto objects = open_and_close();
        // The one reference left is the service's own. With none, the object would be gone and its
        // identity could pass to another object.
        for (const ObjectId id : objects) CHECK(console.kernel.objects.references(id) == 1);
        CHECK(open_and_close() == objects);
    }
}

TEST_CASE("the Circle Pad Pro reports into a ring that wraps and fills") {
    BareConsole console;
    System& system = console.system;
    // Three slots and 25 bytes of data: room for two reports of 10.
    console.request("ir:USER",
                    {0x00180182, 0x1000, 3 * 8 + 25, 3, 0, 0, 0, 0, share_scratch(console, 0x1000)});
    // This connects the device. The block's status bytes change with it, and only then does the
    // request for reports below have an effect.
    console.request("ir:USER", {0x00060040, 1});
    CHECK(console.read_bytes(buffer + 8, 7) == Bytes{2, 0, 2, 0, 1, 0, 1});
    console.write_bytes(buffer + 0x800, {1, 8});
    console.request("ir:USER", {0x000D0042, 2, 0, buffer + 0x800});

    system.hid.input = {.buttons = button::zr, .cstick_x = 1};
    // After 20 ms one report is due, although the period asked for is 8 ms. The second call, with
    // no time passed, must add nothing.
    const auto wait_for_report = [&] {
        system.cpu.cycles += ms_to_ticks(20);
        ir_user_periodic(system);
        ir_user_periodic(system);
    };
    // Three bytes of frame, the last being the length 6, precede six bytes of payload and a CRC-8
    // with polynomial 7. In the payload, CD 0F 80 packs two 12-bit numbers, x as 0xFCD and y as
    // the centre 0x800. In 0xBF the cleared bit 6 is the held ZR, since buttons count as pressed
    // when their bit is 0.
    const Bytes packet = {0xA5, 0, 6, 0x10, 0xCD, 0x0F, 0x80, 0xBF, 0, 0x0F};
    wait_for_report();
    // The ring's head is first index, end index, count and a zero, followed by each slot's offset
    // and size. The head ends at 0x20 and three slots take 24 bytes, so the data starts at 0x38.
    CHECK(console.read_words(buffer + 0x10, 6) == Words{0, 1, 1, 0, 0, 10});
    CHECK(console.read_bytes(buffer + 0x38, 10) == packet);

    const LogCapture log;
    wait_for_report();
    wait_for_report();
    // The second report brings the data to 20 of 25 bytes. The third does not fit and is dropped
    // with a single log line.
    CHECK(log.count("the receive buffer is full") == 1);
    // Releasing one report moves the first index to 1 and frees its 10 bytes, which the next
    // report needs.
    console.request("ir:USER", {0x00190040, 1});
    wait_for_report();
    // The new report takes slot 2 at offset 20, and the end index wraps from 3 to 0. Five of its
    // bytes fit before the end of the data at 25, and the other five land at the start, over the
    // released report.
    CHECK(console.read_words(buffer + 0x10, 10) == Words{1, 0, 2, 0, 0, 10, 10, 10, 20, 10});
    CHECK(console.read_bytes(buffer + 0x38, 5) == Bytes(packet.begin() + 5, packet.end()));

    // The whole calibration table needs two length bytes.
    console.request("ir:USER", {0x00180182, 0x1000, 0x100, 1, 0, 0, 0, 0, share_scratch(console, 0x1000)});
    console.request("ir:USER", {0x00060040, 1});
    console.write_bytes(buffer + 0x800, {2, 0, 0, 0, 0x40, 0});
    console.request("ir:USER", {0x000D0042, 6, 0, buffer + 0x800});
    // With one slot the data starts at 0x28. The 0x40 in the third byte marks a long length, 69:
    // one byte of kind, two of offset, two of size and 64 of table.
    CHECK(console.read_bytes(buffer + 0x28, 13) ==
          Bytes{0xA5, 0, 0x40, 69, 0x11, 0, 0, 0x40, 0, 0, 0, 8, 0x80});
}

TEST_CASE("the infrared port keeps its block when the title closes the handle") {
    BareConsole console;
    Kernel& kernel = console.kernel;
    const Handle handle = share_scratch(console, 0x1000);
    console.request("ir:USER", {0x00180182, 0x1000, 0x100, 1, 0, 0, 0, 0, handle});
    const ObjectId block = kernel.handles.close(kernel.objects, handle).value();
    // If closing the handle had freed the block, its identity could be given out again, so a newly
    // made object must get a different one.
    CHECK(kernel.create_object(SharedMemory{"another"}, "another").id != block);

    console.request("ir:USER", {0x00060040, 1});
    CHECK(console.read_bytes(buffer + 8, 1) == Bytes{2});
    // Shutting the port down drops the last reference. The block must live until then and no
    // longer.
    console.request("ir:USER", {0x00020000});
    CHECK_FALSE(kernel.objects.live(block));
}

TEST_CASE("the C-stick's ring names the entry just written") {
    BareConsole console;
    System& system = console.system;
    const Words handles = console.request("ir:rst", {0x00010000});
    // The block is mapped through the memory object directly, so that the test can read it at a
    // fixed address.
    system.memory.map_physical(0x10000000, system.kernel.resolve<SharedMemory>(handles[3])->physical_address,
                               memory::page_size, memory::permission::read, memory::MemoryState::Shared);
    console.request("ir:rst", {0x00020080, 0});
    // The first stick value is beyond the range and must be held to -1, and button A does not
    // belong to this device, so it must not show up.
    for (const PadInput& input :
         {PadInput{.buttons = button::zl | button::a, .cstick_y = -2}, PadInput{.cstick_x = 0.6f}}) {
        system.hid.input = input;
        system.cpu.cycles += 300000;
        ir_rst_periodic(system);
    }
    // The index, 1, names the second entry, while the time stays that of entry 0. An entry is
    // held, pressed, released and stick. In the first, 0xFF64 is y at -156. In the second, the
    // earlier buttons 0x08004000 appear as released, and 0.6 of 156 rounds to 94.
    CHECK(console.read_words(0x10000000, 14) == Words{300000, 0, 0, 0, 1, 0, 0x08004000, 0x08004000, 0,
                                                      0xFF640000, 0x01000000, 0x01000000, 0x08004000, 94});
    CHECK(system.kernel.resolve<Event>(handles[4])->signaled);
}

TEST_CASE("a light push of the Circle Pad is a direction, from a reading of 41 on") {
    BareConsole console;
    const Words handles = console.request("hid:USER", {0x000A0000});
    REQUIRE(console.svc(svc_number::map_memory_block, {handles[3], 0x10000000, 3, 3}) == 0);
    // The two readings lie on either side of the threshold. Dividing by 156, the full deflection,
    // makes the pad report exactly the number wanted.
    for (const i32 reading : {40, 41}) {
        const f32 part = reading / 156.0f;
        console.system.hid.input = {.circle_x = part, .circle_y = -part};
        hid_update_frame(console.system);
        const u32 directions = reading == 41 ? 0x90000000 : 0;
        // The position has y in the upper half and x in the lower, so a reading of 40 gives
        // 0xFFD80028. Right and down together make 0x90000000.
        CHECK(console.read_words(0x1000001C, 2) ==
              Words{directions, static_cast<u32>(-reading) << 16 | static_cast<u32>(reading)});
    }
}

TEST_CASE("the application manager lists add-on content") {
    BareConsole console;
    console.system.title.dlc.push_back({fs::Cia{{}, dlc_id, 0x400}});
    // Both entries have the same title id. The answers below come from this one, with its two
    // contents and version 0x410.
    console.system.title.dlc.push_back({fs::Cia{{{.present = true, .size = 5, .id = 7, .index = 0, .type = 1},
                                                 {.present = false, .size = 6, .id = 8, .index = 3}},
                                                dlc_id,
                                                0x410}});
    constexpr u32 low = dlc_id & UINT32_MAX, high = dlc_id >> 32;
    CHECK(console.request("am:app", {0x100100C0, 0, low, high}) == Words{0x10010080, 0, 2});
    CHECK(console.request("am:app", {0x100100C0, 0, low + 1, high}) == Words{0x10010040, 0xD8A083FA});
    CHECK(console.request("am:app", {0x10060080, low, high}) == Words{0x10060080, 0, 1});
    CHECK(console.request("am:app", {0x10060080, low + 1, high}) == Words{0x10060040, 0xD8A083FA});
    // The limit of UINT32_MAX must not overflow: only the two contents that exist are listed. Each
    // takes six words, starting with index and type, so type 1 at index 0 is 0x10000. The fifth
    // word is 3 for the content that is present and 2 for the other.
    CHECK(console.request("am:app", {0x10030142, UINT32_MAX, 0, low, high, 0, 0, buffer}) ==
          Words{0x10030080, 0, 2});
    CHECK(console.read_words(buffer, 12) == Words{0x10000, 7, 5, 0, 3, 0, 3, 8, 6, 0, 2, 0});

    bus_write32(console.memory, buffer + 0x108, low);
    bus_write32(console.memory, buffer + 0x10C, high);
    // The first of the two ids is zero and belongs to no title. The command reports the error but
    // still fills in the second title's place, and the first place keeps what the listing above
    // left there.
    CHECK(console.request("am:app", {0x10050084, 0, 2, 0, buffer + 0x100, 0, buffer}) ==
          Words{0x10050040, 0xD8A083FA});
    CHECK(console.read_words(buffer, 12) == Words{0x10000, 7, 5, 0, 3, 0, low, high, 0, 0, 0x410, 0x40});
    CHECK(console.request("am:app", {0x100D0084, 0, 1, 0, buffer + 0x108, 0, buffer})[1] == 0xD8A083FA);
}

TEST_CASE("a fatal error is logged and ends the title, unless it is only for the log") {
    BareConsole console;
    const LogCapture log;
    // Type 5 is for the log only, so it must neither end the title nor appear among the fatal
    // errors checked at the end.
    console.request("err:f", {0x00010800, 5, 0xC8804478, 0x100, 0x22, 0});
    CHECK(log.has("  type    logged (5)"));
    CHECK(!console.system.faulted);
    // The first word holds type 4 in its low byte, then the revision's parts 2 and 16. The
    // message's bytes are two spaces, "oh", a space, 0xFF, "!" and a line feed: the outer blanks
    // are trimmed and the invalid byte becomes U+FFFD.
    console.request("err:f", {0x00010800, 0x00100204, 0xC8804478, 0x00123456, 0x22, 1, 2, 3, 4, 0x686F2020,
                              0x0A21FF20, 0});
    CHECK(log.has("  rev     2.16"));
    CHECK(log.has("  message \"oh \uFFFD!\""));
    // The exception's type is only the low byte of 0x301. The registers follow the exception's own
    // words, with r0 as 0xA0.
    console.request("err:f", {0x00010800, 3, 0, 0x100, 0x22, 1,    2,    3,    4,    0x301, 0xF0, 5,
                              6,          7, 8, 0xA0,  0xA1, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6,  0xA7});
    CHECK(log.has("  exception type 1, fault 0x000000F0"));
    CHECK(log.has("  r0 = 0x000000A0"));
    CHECK(log.has("  r7 = 0x000000A7"));
    CHECK(console.system.diagnostics.fatal_errors ==
          std::vector<std::string>{"result failure error 0xC8804478 at pc 0x00123456",
                                   "CPU exception error 0x00000000 at pc 0x00000100"});
    CHECK(console.system.faulted);
}

TEST_CASE("the sound processor lists its structures when it starts and each time it wakes") {
    BareConsole console;
    console.set_receive_buffer(buffer + 0x100, 32);
    // It sends the change down pipe 2, then asks that pipe for up to 32 bytes and returns how many
    // came. Reading them also empties the pipe, so each count belongs to its own change.
    const auto change_state = [&](u32 change) {
        bus_write32(console.memory, buffer, change);
        console.request("dsp::DSP", {0x000D0082, 2, 4, 0, buffer});
        return console.request("dsp::DSP", {0x001000C0, 2, 0, 32})[2];
    };
    constexpr u32 initialize = 0, wake_up = 2, sleep = 3;
    CHECK(change_state(initialize) == 32);
    const Bytes list = console.read_bytes(buffer + 0x100, 32);
    CHECK(change_state(sleep) == 0);
    // Clearing the copy makes sure that the comparison below sees a new list and not the bytes of
    // the first.
    console.write_bytes(buffer + 0x100, Bytes(32));
    CHECK(change_state(wake_up) == 32);
    CHECK(console.read_bytes(buffer + 0x100, 32) == list);
}

TEST_CASE("a sound interrupt signals the events that were registered for its pipe") {
    BareConsole console;
    // The events are for the audio pipe, for the binary pipe, for both, and for a pipe that never interrupts.
    std::vector<Handle> events;
    for (int i = 0; i < 4; ++i)
        events.push_back(console.kernel.create_object(Event{"", ResetType::one_shot}, "event").handle);
    // Event 0 is registered for pipe 2 twice, which must do no harm, and event 2 for two pipes,
    // where the second must not replace the first.
    for (const auto& [event, pipe] : {std::pair{0, 2}, {1, 3}, {2, 2}, {2, 3}, {3, 0}, {0, 2}})
        console.request("dsp::DSP", {0x00150082, 2, static_cast<u32>(pipe), 0, events[event]});

    // Each digit stands for one event in order. Pipe 2 leaves out only event 1, and pipe 3 only
    // event 0.
    for (const auto& [pipe, expected] : {std::pair{2u, "1011"}, {3u, "0111"}}) {
        console.request("dsp::DSP", {0x000D0082, pipe, 4, 0, buffer});
        std::string signaled;
        // Reading the flag also clears it, so the second pipe's round does not count signals from
        // the first.
        for (const Handle event : events)
            signaled += std::exchange(console.kernel.resolve<Event>(event)->signaled, false) ? '1' : '0';
        CHECK(signaled == expected);
    }
}

TEST_CASE("the binary pipe answers every request with 32 bytes") {
    BareConsole console;
    console.set_receive_buffer(buffer + 0x100, 32);
    const std::pair<u32, Words> requests[] = {{0x00010001, {0x00010001, 0, 0, 2, 77, 0, 0, 1024}},
                                              {0x00010002, {0x00010002, 1, 0, 77, 0, 0, 0, 0}}};
    for (const auto& [kind, answer] : requests) {
        bus_write32(console.memory, buffer, kind);
        bus_write32(console.memory, buffer + 12, 77);
        // The same request goes out twice before anything is read, and the read of up to 64 bytes
        // below must still find one answer of 32.
        for (int twice = 0; twice < 2; ++twice) console.request("dsp::DSP", {0x000D0082, 3, 20, 0, buffer});
        CHECK(console.request("dsp::DSP", {0x001000C0, 3, 0, 64})[2] == 32);
        // The answer repeats the request's kind in its first word. The 77 sent at offset 12 comes
        // back in the fifth word for the first kind and in the fourth for the second.
        CHECK(console.read_words(buffer + 0x100, 8) == answer);
    }
}
