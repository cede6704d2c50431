// What the scan makes of a games folder. The images are the title kit's, some with a field changed.
#include <doctest/doctest.h>
#include <fmt/ranges.h>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/file_map.h"
#include "base/files.h"
#include "base/process.h"
#include "frontend/library/scan.h"
#include "frontend/settings/settings.h"
#include "recompiler/abi/library.h"
#include "support/eventually.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace frontend;
using Bytes = std::vector<u8>;

namespace {

/// An archive of the packaged game's, with other title metadata.
Bytes archive(u64 title_id, u16 version = 0, bool encrypted = false) {
    Bytes bytes = packaged_bytes("extras/update.cia");
    // Each section takes its size rounded up to 64 bytes, so one of 65 bytes takes 128. The
    // metadata comes after the first three.
    const auto section = [&](size_t size_at) { return align_up(base::load<u32>(&bytes[size_at]), 64); };
    u8* const metadata = &bytes[section(0) + section(8) + section(12) + 0x140];
    // The metadata is big-endian, unlike the sizes above, hence the swaps.
    base::store(metadata + 0x4C, base::byte_swap(title_id));
    base::store(metadata + 0x9C, base::byte_swap(version));
    // True sets the lowest bit of the content's flags, and false leaves them as they are.
    metadata[0x9C4 + 7] |= encrypted;
    return bytes;
}

Bytes changed(Bytes bytes, size_t offset, u8 value) {
    bytes[offset] = value;
    return bytes;
}

/// The partition's extended header is encrypted, and its archive plain.
Bytes with_locked_program(Bytes bytes) {
    const auto magic = std::ranges::search(bytes, base::bytes_of(std::string_view("NCCH")));
    // The magic stands 0x100 bytes into the partition, and the offsets below count from the
    // partition's start.
    const size_t partition = magic.begin() - bytes.begin() - 0x100;
    return changed(changed(std::move(bytes), partition + 0x18F, 0), partition + 0x400, 0xFF);
}

/// The packaged game under another id, named after its file.
Bytes nameless_game(u8 number) {
    // This is the lowest byte of the program id, so nameless_game(1) has the id
    // packaged_program_id + 1, which the test of mods relies on.
    Bytes bytes = changed(packaged_bytes("game.cxi"), 0x118, number);
    const auto icon = std::ranges::search(bytes, base::bytes_of(std::string_view("SMDH")));
    // Without its magic the icon block is not recognised, and name, publisher and picture are lost
    // together. The scan then falls back to the file's name.
    icon[0] = 0;
    return bytes;
}

// One line for each entry: the file, its problem or else its name, then the update, the Download
// Play program and the DLC in this order.
std::vector<std::string> lines_of(const ScanResult& result) {
    std::vector<std::string> lines;
    for (const LibraryEntry& entry : result.entries) {
        std::string line = fmt::format("{}: {}", base::path_to_text(entry.path.filename()),
                                       entry.problem.value_or(entry.name));
        const auto add = [&](const ExtraTitle& extra) {
            line += " + " + base::path_to_text(extra.path.stem());
        };
        if (entry.extras.update) add(*entry.extras.update);
        if (entry.extras.download_play) add(*entry.extras.download_play);
        std::ranges::for_each(entry.extras.dlc, add);
        lines.push_back(line);
    }
    return lines;
}

struct GamesFolder {
    TempFolder games, data;
    // The variable is made from data's path, so data has to be declared before it.
    ScopedVariable appdata{"APPDATA", base::path_to_text(data.path)};

    ScanResult scan() const { return library_scan(games.path, data.path); }
};

// An extra carries its kind in the upper half of its title id and its game's number in the lower,
// so update | game is the update for the packaged game.
constexpr u64 update = 0x0004000E'00000000, dlc = 0x0004008C'00000000, child = 0x00040001'00000000;
constexpr u64 game = packaged_program_id & 0xFFFFFFFF, stranger = 0x123400;

} // namespace

TEST_CASE_FIXTURE(GamesFolder, "every kind of file gets its place, its extras or its problem") {
    const Bytes cxi = packaged_bytes("game.cxi");
    // The header counts the offset in units of 0x200 bytes. Changing the first byte there damages
    // the game's files and leaves its program intact.
    const size_t romfs = size_t{base::load<u32>(&cxi[0x1B0])} * 0x200;
    const std::pair<const char*, Bytes> files[] = {
        {"A.CXI", packaged_bytes("encrypted/in_name.cxi")},
        {"b.3ds", packaged_bytes("game.cci")},
        {"c.Cia", packaged_bytes("game.cia")},
        {"apple.cxi", nameless_game(1)},
        {"Banana.cci", nameless_game(2)},
        {"Édith.cxi", nameless_game(3)},
        {"écho.cxi", nameless_game(4)},

        {"u1.cia", archive(update | game, 1)},
        {"u2.cia", archive(update | game, 7)},
        {"u3.cia", archive(update | game, 7)},
        {"u4.cia", archive(update | game, 9, true)},
        {"u5.cia", with_locked_program(archive(update | game, 10))},
        {"d1.cia", archive(dlc | game)},
        {"d2.cia", archive(dlc | game)},
        {"d3.cia", packaged_bytes("encrypted/dlc.cia")},
        {"p1.cia", archive(child | game)},
        {"p2.cia", archive(child | game)},
        {"lone update.cia", archive(update | stranger)},
        {"lone dlc.cia", archive(dlc | stranger)},
        {"lone child.cia", archive(child | stranger)},
        {"misnamed.3ds", archive(dlc | game)},

        {"empty.3ds", {}},
        {"noise.cci", Bytes(4096, 0x5A)},
        {"locked.cxi", packaged_bytes("encrypted/whole.cxi")},
        {"half.cxi", changed(cxi, romfs, 0)},

        {".3ds", cxi},
        {"notes.txt", cxi},
        {"inner/deep.cxi", cxi},
    };
    for (const auto& [name, bytes] : files) put_file(games / name, bytes);
    // Opening a pipe that nobody writes to would block for good, so the scan has to pass it over
    // in spite of its extension.
    if (!base::on_windows)
        REQUIRE(base::run_process({"mkfifo", {base::path_to_text(games / "pipe.3ds")}})->succeeded());

    const ScanResult result = scan();
    // Games come first, sorted by name without regard to case, then the files with a problem,
    // sorted by file name. Version 7 of the update beats version 1, and of the equal u2 and u3 the
    // first is taken; u4 and u5 are newer but encrypted. DLC adds up instead. The file without a
    // stem, the text file, the inner folder and the pipe get no line.
    const std::string expected = R"(apple.cxi: apple
Banana.cci: Banana
A.CXI: Line one line two + u2 + p2 + d1 + d2
b.3ds: Line one line two + u2 + p2 + d1 + d2
c.Cia: Line one line two + u2 + p2 + d1 + d2
écho.cxi: écho
Édith.cxi: Édith
d3.cia: Encrypted, Morvek needs a decrypted dump
empty.3ds: Empty, its download may not have finished
half.cxi: Partly encrypted or damaged, it needs dumping again
locked.cxi: Encrypted, Morvek needs a decrypted dump
lone child.cia: A Download Play program, it plays from the Multiplayer window when a host offers its game
lone dlc.cia: DLC for a game that isn't in this folder
lone update.cia: An update for a game that isn't in this folder
misnamed.3ds: Downloadable content Morvek couldn't read, it goes in the folder next to its game
noise.cci: Can't be read, )" + fs::FsError{fs::fs_error::UnrecognizedFormat{}}.message() +
                                 R"(
u4.cia: Encrypted, Morvek needs a decrypted dump
u5.cia: Encrypted, Morvek needs a decrypted dump)";
    CHECK(fmt::to_string(fmt::join(lines_of(result), "\n")) == expected);
    // Both programs for the packaged game and the lone one are kept here, although an entry shows
    // just one.
    CHECK(result.download_play_programs.size() == 3);
    // Version 9 is newer than the update in use, so the player would miss it.
    CHECK(missed_extras(result.entries[3].extras).at(0).path == games / "u4.cia");

    const LibraryEntry &plain = result.entries[0], &named = result.entries[2];
    // The extra parentheses are needed because doctest cannot take apart an expression with && in
    // it.
    CHECK((plain.publisher.empty() && !plain.icon));
    CHECK(named.publisher == "First publisher");
    CHECK(named.program_id == packaged_program_id);
    CHECK((named.icon && named.icon->back() == 255));
    // A folder that does not exist gives an empty library and no error.
    CHECK(library_scan(games / "missing", std::nullopt).entries.empty());
}

TEST_CASE("an encrypted extra is missed unless another takes its place") {
    const auto missed = [](GameExtras extras) {
        // One encrypted extra of each kind: update version 3, DLC version 1 and Download Play
        // version 1.
        extras.encrypted = {{{"u", update | game, 3}}, {{"d", dlc | game, 1}}, {{"p", child | game, 1}}};
        std::string names;
        for (const Refused& extra : missed_extras(extras)) names += base::path_to_text(extra.path);
        return names;
    };
    // The Download Play program is not reported even when nothing replaces it.
    CHECK(missed({}) == "ud");
    // Version 2 does not make up for the encrypted version 3. An equal version does, as the next
    // check shows.
    CHECK(missed({.update = ExtraTitle{"", update | game, 2}}) == "ud");
    CHECK(missed({.update = ExtraTitle{"", update | game, 3}, .dlc = {{"", dlc | game, 1}}}) == "");
}

TEST_CASE_FIXTURE(GamesFolder, "a game's mods and recompiled code are noticed") {
    put_file(games / "a.cxi", nameless_game(1));
    put_file(games / "b.cxi", nameless_game(2));
    // Both files are empty, so it is their place and name that count. Each belongs to one of the
    // two games, which shows that the scan does not mix up their ids.
    put_file(data.path / "mods" / title_key(packaged_program_id + 1) / "code.ips", "");
    put_file(*contract::library_dir() / contract::library_file_name(packaged_program_id + 2), "");
    const auto entries = scan().entries;
    CHECK((entries.at(0).has_mods && !entries.at(0).recompiled));
    CHECK((!entries.at(1).has_mods && entries.at(1).recompiled));
}

TEST_CASE_FIXTURE(GamesFolder, "a file that shrinks while it is read does not end the program") {
    // Windows does not let a file be cut while it is mapped, so the case cannot arise there.
    if (base::on_windows) return;
    put_file(games / "a.cxi", Bytes(3 * 4096, 7));
    const auto map = base::FileMap::open(games / "a.cxi");
    u8 last = 0;
    const auto read = [&] { last = map->bytes().back(); };
    CHECK((base::survive_shrinking_files(read) && last == 7));
    // The mapping still spans three pages, but the file now ends in the first. Touching the last
    // page raises a signal that would normally end the process.
    REQUIRE(base::set_file_size(games / "a.cxi", 1));
    // The read has to be carried through with zeros in place of the missing page: last goes from 7
    // to 0, and the result tells that the data is not to be used.
    CHECK((!base::survive_shrinking_files(read) && last == 0));
}

TEST_CASE("new work stops the work before it, is not held up by it, and alone is answered") {
    // The flags are declared before the task so that they outlive it, as the slow work refers to
    // them until it ends.
    std::atomic<bool> was_stopped = false, may_end = false;
    Task<int> task;
    REQUIRE(task.start("slow", [&](std::stop_token stop) {
        while (!stop.stop_requested()) std::this_thread::yield();
        // From here on the slow work knows that it is unwanted but does not finish, so the quick
        // one has to be answered beside it.
        was_stopped = true;
        eventually([&] { return may_end.load(); });
        return 1;
    }));
    REQUIRE(task.start("quick", [](std::stop_token) { return 2; }));
    std::optional<int> answer;
    // The loop also waits until the slow work has noticed the stop. Only then is it allowed to
    // end, so an answer of 2 was not held up by it.
    while (task.pending() || !was_stopped)
        if (const auto polled = task.poll()) answer = polled;
    may_end = true;
    CHECK(answer == 2);
    // An answer is handed out once, and the 1 of the work that was replaced does not follow it.
    CHECK_FALSE(task.poll());
}
