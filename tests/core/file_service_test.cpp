// "fs:USER" and its sessions, word by word.
#include <doctest/doctest.h>

#include <numeric>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/files.h"
#include "core/cheats/cheat_file.h"
#include "core/guest_time.h"
#include "core/saves/save_keeper.h"
#include "core/saves/save_lock.h"
#include "core/services/shared_font/glyphs.h"
#include "support/bare_console.h"
#include "support/eventually.h"
#include "support/fake_renderer.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace memory;
using namespace core;

namespace {

using Words = std::vector<u32>;

// These ids go into request words as they are. Their order matters too: the table of error codes
// below takes every id from sd_card upwards for the card, and the ones beneath it for kinds of
// save.
enum : u32 {
    self = 3,
    save_data = 4,
    extra_data = 6,
    shared_data = 7,
    system_data = 8,
    sd_card = 9,
    sd_card_for_writing = 10,
    ncch = 0x2345678A
};

// TempFolder has to come first among the bases, because its path must exist before BareConsole is
// constructed with it as the data folder. The program id 0xAB is why the saves in these tests lie
// in "savedata/00000000000000AB".
struct Files : TempFolder, BareConsole {
    // The three places lie apart, so that an archive path, a file path and the data of a transfer
    // can be in memory at once. A second file path goes 0x800 bytes behind the first.
    static constexpr u32 archive_path = scratch + 0x1000, file_path = scratch + 0x2000,
                         buffer = scratch + 0x4000;

    Files() : BareConsole({.data_dir = path}) { kernel.program_id = 0xAB; }

    // The first word of a request holds the command in its upper half, then the number of plain
    // words from bit 6 on and the number of translated words in the low 6 bits: 0x080201C2 is
    // command 0x0802 with 7 and 2. In the reply, word 1 is the result code.
    Words user(const Words& words) { return request("fs:USER", words); }
    Words to_file(u32 id, const Words& words) { return request(IpcTarget{"FSFile", id}, words); }

    // Returns the size in bytes that the request has to state, so {1, 0x22, 0x33} gives 12, and an
    // empty path gives 0.
    u32 put_path(u32 address, const Words& words) {
        write_words(address, words);
        return static_cast<u32>(words.size() * sizeof(u32));
    }

    // The terminating zero is written and counted, so "d" has size 2.
    u32 put_text(u32 address, const std::string& text) {
        memory.write_bytes(address, base::bytes_of(text + '\0'));
        return static_cast<u32>(text.size() + 1);
    }
    /// The result of a command on one or two paths in an open archive.
    u32 on_entry(u32 command, u32 archive, const std::string& path, const std::string& to = "") {
        constexpr u32 text = 3, second_path = file_path + 0x800;
        // Both paths are written whatever the command is. For a command on one path, the second is
        // just an unused zero byte.
        const u32 first = put_text(file_path, path), second = put_text(second_path, to);
        // The commands differ in where their words go. 0x0805 and 0x080A name the archive twice,
        // as source and as target, 0x0808 carries a 64-bit size, which is 0 here, and 0x080B has
        // no leading zero word. The remaining ones share the default layout, where 0x0804 becomes
        // 0x08040142.
        switch (command) {
        case 0x0802: return user({0x080201C2, 0, archive, 0, text, first, 1, 0, 0, file_path})[1];
        case 0x0805:
        case 0x080A:
            return user({command << 16 | 0x244, 0, archive, 0, text, first, archive, 0, text, second, 0,
                         file_path, 0, second_path})[1];
        case 0x0808: return user({0x08080202, 0, archive, 0, text, first, 0, 0, 0, 0, file_path})[1];
        case 0x0809: return user({0x08090182, 0, archive, 0, text, first, 0, 0, file_path})[1];
        case 0x080B: return user({0x080B0102, archive, 0, text, first, 0, file_path})[1];
        default: return user({command << 16 | 0x142, 0, archive, 0, text, first, 0, file_path})[1];
        }
    }

    // The handle is in words 2 and 3 of the reply. Handles count up from 1 in a fresh console, and
    // the tests rely on that when they write 1 or 2 for the archives they opened first and second.
    Words open_archive(u32 id, const Words& words = {}) {
        return user({0x080C00C2, id, 2, put_path(archive_path, words), 0, archive_path});
    }
    Words format_info(u32 id, const Words& words = {}) {
        return user({0x084500C2, id, 2, put_path(archive_path, words), 0, archive_path});
    }

    /// The id of the file that was opened, or the result code if that failed.
    u32 file_from(const Words& reply) {
        // Word 3 is the handle of the new session. The id of that session is also the key of the
        // file in system.fs.files, which lets tests look at or replace what is behind it.
        return reply[1] != 0 ? reply[1] : kernel.resolve<ClientSession>(reply.at(3))->session_id;
    }
    // Command 0x0803 opens a file without opening its archive first, so it takes both paths at
    // once. Both are of type 2, which is binary.
    u32 open_content(u32 id, const Words& archive, const Words& file) {
        return file_from(user({0x08030204, 0, id, 2, put_path(archive_path, archive), 2,
                               put_path(file_path, file), 1, 0, 0, archive_path, 0, file_path}));
    }
    u32 create_on_card(const std::u16string& name) {
        // A path of type 4 is UTF-16, so "file" takes 2 * (4 + 1) = 10 bytes with its end. The
        // request states 0xFFFFFFFF as the size instead, so the service has to stop at the
        // terminating zero.
        const auto* units = reinterpret_cast<const u8*>(name.c_str());
        write_bytes(file_path, {units, units + 2 * (name.size() + 1)});
        return file_from(user({0x08030204, 0, sd_card, 1, 0, 4, 0xFFFFFFFF, 6, 0, 0, 0, 0, file_path}));
    }

    Words read(u32 file, u32 offset, u32 size, u32 to = buffer) {
        return to_file(file, {0x080200C2, offset, 0, size, 0, to});
    }
    // Writes start at offset 0 and take their bytes from the buffer, whatever a test has left in
    // it.
    Words write(u32 file, u32 size) { return to_file(file, {0x08030102, 0, 0, size, 0, 0, buffer}); }
    // How many cycles the calling thread still sleeps. The clock stands still between requests
    // unless a test moves it, so waits add up. Without a deadline, value() throws and the test
    // fails.
    u64 wakes_after() const { return kernel.threads.at(0).deadline.value() - cpu.cycles; }

    std::filesystem::path in_user_dir(std::string_view name) const { return *this / "user" / name; }
};

} // namespace

TEST_CASE_FIXTURE(Files, "save data opens once it is formatted, and formatting empties it") {
    CHECK(open_archive(save_data) == Words{0x080C0040, 0xC8A04554});
    CHECK(format_info(save_data) == Words{0x08450040, 0xC8A04554});
    // A save folder without a ".format" file beside it, such as one the player copied in, counts
    // as formatted and reports the default numbers, 32 and 32.
    put_file(in_user_dir("savedata/00000000000000AB/old/file"), "old");
    CHECK(format_info(save_data) == Words{0x08450140, 0, 0x40000, 32, 32, 1});
    // The card cannot be formatted with this command, and the refusal must leave the save as it
    // is.
    CHECK(user({0x084C0242, sd_card, 1, 0, 0x200, 4, 8, 0, 0, 1}) == Words{0x084C0040, 0xE0E046BE});
    // The size is given in blocks of 512 bytes: 0x200 blocks are the 0x40000 bytes that are found
    // in the format file below.
    CHECK(user({0x084C0242, save_data, 1, 0, 0x200, 4, 8, 0, 0, 1}) == Words{0x084C0040, 0});
    CHECK(base::list_folder(in_user_dir("savedata/00000000000000AB"))->empty());
    // The numbers are kept next to the folder and not in it, so a title does not find a file in
    // its save that it did not make.
    CHECK(*base::read_file(in_user_dir("savedata/00000000000000AB.format")) ==
          std::vector<u8>{0, 0, 4, 0, 4, 0, 0, 0, 8, 0, 0, 0, 1, 0, 0, 0});
    CHECK(format_info(save_data) == Words{0x08450140, 0, 0x40000, 4, 8, 1});
    CHECK(open_archive(save_data) == Words{0x080C00C0, 0, 1, 0});

    SUBCASE("and stays there for a state that was saved on another computer") {
        // The state now meets a user folder that has neither the save nor its format file. The
        // handle from before must still close, the numbers fall back to the defaults, and the save
        // opens again under the next handle.
        system.fs.user_dir = *this / "other";
        system.fs.rebind_user_dir(kernel.program_id);
        CHECK(user({0x080E0080, 1, 0}) == Words{0x080E0040, 0});
        CHECK(format_info(save_data) == Words{0x08450140, 0, 0x40000, 32, 32, 1});
        CHECK(open_archive(save_data) == Words{0x080C00C0, 0, 2, 0});
    }
}

TEST_CASE_FIXTURE(Files, "extra data and system saves are found by the ids in their paths") {
    CHECK(open_archive(extra_data, {1, 0x22, 0x33})[1] == 0xC8A04478);
    // Creating extra data that exists succeeds but changes nothing: after 5 and then 99
    // directories, the format still says 5. The last two words, 10 and 11, come back as they were
    // sent.
    for (const u32 directories : {5, 99})
        CHECK(user({0x08510242, 1, 0x22, 0x33, 0, directories, 6, 0, 0, 0, 10, 11}) ==
              Words{0x08510042, 0, 10, 11});
    CHECK(base::is_folder(in_user_dir("extdata/0000003300000022")));
    CHECK(format_info(extra_data, {1, 0x22, 0x33}) == Words{0x08450140, 0, 0, 5, 6, 0});
    // The first deletion succeeds, and the second finds nothing left to delete.
    for (const u32 result : {0u, 0xC8A04478}) CHECK(user({0x08520100, 1, 0x22, 0x33})[1] == result);

    // Commands 0x0830 and 0x0835 take one word of the id, so the upper half is 0.
    CHECK(user({0x08300182, 1, 0x22, 0, 0, 5, 6, 10, 11}) == Words{0x08300042, 0, 10, 11});
    CHECK(format_info(extra_data, {1, 0x22, 0}) == Words{0x08450140, 0, 0, 5, 6, 0});
    CHECK(open_archive(extra_data, {1, 0x22, 0})[1] == 0);
    CHECK(user({0x08350080, 1, 0x22})[1] == 0);
    CHECK(base::list_folder(in_user_dir("extdata"))->empty());
    // The id that was deleted still opens, unlike 0x23, which was never created.
    CHECK(open_archive(extra_data, {1, 0x22, 0})[1] == 0);
    CHECK(open_archive(extra_data, {1, 0x23, 0})[1] == 0xC8A04478);

    // Here the first word is the upper half of the id, so {1, 2} is the folder "0000000100000002".
    // In a path to extra data, the lower half comes before the upper one.
    CHECK(open_archive(system_data, {1, 2})[1] == 0xC8A04554);
    put_file(in_user_dir("nand/system-save/0000000100000002/file"), "");
    CHECK(open_archive(system_data, {1, 2})[1] == 0);

    const auto coins = in_user_dir("extdata/shared/00000000F000000B/gamecoin.dat");
    // Nothing was put there before. Opening this archive makes the coin file, but the second
    // opening must not replace what has been written into it since.
    CHECK(open_archive(shared_data, {0, 0xF000000B})[1] == 0);
    CHECK(*base::read_file(coins) ==
          std::vector<u8>{0, 0x4F, 0, 0, 42, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xDE, 7, 12, 29});
    put_file(coins, "spent");
    CHECK(open_archive(shared_data, {0, 0xF000000B})[1] == 0);
    CHECK(*base::read_text_file(coins) == "spent");
}

TEST_CASE_FIXTURE(Files, "each archive has answers of its own for what is missing or in the way") {
    // Every row expects an error, so no row changes the folders. That matters because the rows run
    // for six ids, two of which share one folder, and because later rows count on "f", "d" and
    // "d/f" still being there.
    const struct {
        u32 command;
        std::string path, to;
        u32 in_saves, on_card;
    } cases[] = {
        {0x0802, "none", "", 0xC8804470, 0xC8804478},    {0x0802, "none/x", "", 0xC8804471, 0xC8804478},
        {0x0802, "d", "", 0xE0C04702, 0xC92044FA},       {0x0804, "none", "", 0xC8804470, 0xC8804478},
        {0x0804, "d", "", 0xC8804470, 0xC92044FA},       {0x0805, "none", "x", 0xC8804470, 0xC8804478},
        {0x0805, "f", "d/f", 0xC82044B4, 0xC82044BE},    {0x0805, "f", "none/f", 0xC8804471, 0xC8804478},
        {0x0806, "none", "", 0xC8804471, 0xC8804478},    {0x0806, "f", "", 0xC8804471, 0xC92044FA},
        {0x0806, "d", "", 0xC92044F0, 0xC92044FA},       {0x0807, "", "", 0xC8804471, 0xC92044FA},
        {0x0808, "f", "", 0xC82044B4, 0xC82044BE},       {0x0808, "none/x", "", 0xC8804471, 0xC8804478},
        {0x0809, "d", "", 0xC82044B9, 0xC82044BE},       {0x0809, "none/x", "", 0xC8804471, 0xC8804478},
        {0x080A, "none", "x", 0xC8804471, 0xC8804478},   {0x080A, "d", "f", 0xC82044B9, 0xC82044BE},
        {0x080A, "d", "none/d", 0xD960442C, 0xC8804478}, {0x080B, "none", "", 0xC8804471, 0xC8804478},
        {0x080B, "f", "", 0xC8804471, 0xC92044FA},       {0x0809, "../x", "", 0xE0E046BE, 0xE0E046BE},
    };
    // The path {1, 2, 0} fits these folders: extra and shared data read it as a medium and the id
    // 2, and system saves as the two halves of an id.
    for (const char* made : {"savedata/00000000000000AB", "extdata/0000000000000002",
                             "extdata/shared/0000000000000002", "nand/system-save/0000000100000002"})
        put_file(in_user_dir(made) / "f", "");

    for (const u32 id : {save_data, extra_data, shared_data, system_data, sd_card, sd_card_for_writing}) {
        const u32 archive = open_archive(id, {1, 2, 0}).at(2);
        // On the card this creates "f". In the saves the file is there already, so the result is
        // not checked.
        on_entry(0x0808, archive, "f");
        // Both card ids lead to the same folder. The second one therefore finds the "d" that the
        // pass before it made, which ties this check to the order of the ids in the loop.
        REQUIRE(on_entry(0x0809, archive, "d") == (id == sd_card_for_writing ? 0xC82044BE : 0));
        // With a file in it, "d" is not empty, and 0x0806 has to refuse it.
        on_entry(0x0808, archive, "d/f");
        for (const auto& each : cases) {
            CAPTURE(id);
            // The index of the row, as the rows have no names.
            CAPTURE(&each - cases);
            CHECK(on_entry(each.command, archive, each.path, each.to) ==
                  (id >= sd_card ? each.on_card : each.in_saves));
        }
    }
}

TEST_CASE_FIXTURE(Files, "archives that are not here do not open") {
    for (const u32 id : {0x567890ABu, 0x567890B2u, 0x567890B4u, 0x12345678u}) {
        CHECK(open_archive(id) == Words{0x080C0040, 0xC8804478});
        CHECK(open_content(id, {}, {}) == 0xC8804478);
        CHECK(format_info(id) == Words{0x08450040, 0xC8A04554});
    }
}

TEST_CASE_FIXTURE(Files, "a title that asks when a file changed finds an answer") {
    write_words(buffer, {1, 2, 3});
    // The request asks for 8 bytes, so two words are zeroed and the third stays 3. No archive was
    // opened before, and the command succeeds all the same.
    CHECK(user({0x080D0144, 1, 0, 1, 4, 8, 0x4A, file_path, 0x8C, buffer}) ==
          Words{0x080D0044, 0, 0x4A, file_path, 0x8C, buffer});
    CHECK(read_words(buffer, 3) == Words{0, 0, 3});
}

TEST_CASE_FIXTURE(Files, "the SD card does not mind upper and lower case, and save data does") {
    put_file(in_user_dir("sdmc/music/SONG.OGG"), "song");
    put_file(in_user_dir("savedata/00000000000000AB/file"), "");
    open_archive(sd_card);
    open_archive(save_data);
    for (const char* name : {"/Music/song.ogg", "/music/SONG.OGG"}) CHECK(on_entry(0x0802, 1, name) == 0);
    // "MUSIC" finds the existing "music", while the new folder keeps the spelling it was asked
    // for, "Live". The slash at the end is no part of the name.
    CHECK(on_entry(0x0809, 1, "/MUSIC/Live/") == 0);
    CHECK(on_entry(0x0809, 1, "/MUSIC/live/") == 0xC82044BE);
    CHECK(base::is_folder(in_user_dir("sdmc/music/Live")));
    // The service does not look for other spellings in save data, so the answer depends on the
    // file system of the host.
    CHECK(on_entry(0x0802, 2, "File") == (base::on_windows ? 0 : 0xC8804470));
}

TEST_CASE_FIXTURE(Files, "an archive's id and the two paths choose a part of a title") {
    CHECK(open_content(self, {}, {}) == 0xC8804478);
    fs::Ncch& game = system.title.game.emplace(open_packaged("game.cci"));
    // Yields the name of the opened file, or an empty one for the result code that says nothing
    // was found.
    const auto name_of = [&](u32 id, const Words& archive, const Words& file) {
        const u32 opened = open_content(id, archive, file);
        return opened == 0xC8804478 ? "" : system.fs.files.at(opened).name;
    };
    // File path 5 asks for the update's RomFS. As long as no update is loaded, it gets that of the
    // game.
    CHECK(name_of(self, {}, {5}) == "romfs:/");
    REQUIRE(load_update(game, packaged_file("extras/update.cia")));
    system.title.dlc = load_dlc(game, std::array{packaged_file("extras/dlc.cia")});

    constexpr u32 low = static_cast<u32>(packaged_program_id);
    // A row without a name expects its warning once. Other rows show which bits count: medium
    // 0xFF01 is taken as 1, and content 0x10002 as 2. With medium 2 the title id does not matter,
    // so {1, 2, 2} still reaches the running game.
    const struct {
        u32 id;
        Words archive, file;
        std::string name, warning;
    } cases[] = {
        {self, {}, {}, "romfs:/", ""},
        {self, {}, {5}, "patch:/", ""},
        {self, {}, {3}, "", "fs: SelfNCCH path type 3 is not implemented"},
        {self, {}, {2}, "exefs:/.code", ""},
        {self, {}, {2, 0, 0}, "exefs:/.code", ""},
        {self, {}, {2, 0x6E6F6369, 0}, "exefs:/icon", ""},
        {ncch, {low, 0x00040000, 1}, {0, 0, 2, 0x6E6F6369, 0}, "exefs:/icon", ""},
        {ncch, {1, 2, 2}, {0, 0, 2}, "exefs:/.code", ""},
        {ncch, {low, 0x00040000, 0xFF01}, {0, 0, 0}, "romfs:/", ""},
        {ncch, {low, 0x0004000E, 1}, {0, 0, 0}, "patch:/", ""},
        {ncch, {low, 0x0004008C, 1}, {0, 0x10002, 0}, "dlc:/2", ""},
        {ncch, {low, 0x0004008C, 1}, {0, 1, 0}, "", "fs: DLC 0004008C0FACE000 has no content 1"},
        {ncch, {low, 0x0004008C, 1}, {0, 0, 1}, "", "opened as path type 1, which DLC does not have"},
        {ncch, {0x10602, 0x0004009B, 0}, {0, 0, 0}, "nand:/TLS root certificates", ""},
        {ncch, {0x10602, 0x0004009B}, {0, 0, 0}, "", "fs: unknown NAND shared archive 00000000/00000000"},
        {ncch, {1, 2, 3}, {0, 0, 0}, "", "media type 3 is not implemented (0000000200000001)"},
        {ncch, {1, 2, 2}, {1, 0, 0}, "", "fs: NCCH archive access type 1 is not implemented"},
        {ncch, {1, 2, 2}, {0, 0}, "", "fs: unknown archive 0x2345678A"},
    };
    for (const auto& each : cases) {
        const LogCapture log(base::LogLevel::warn);
        CHECK(name_of(each.id, each.archive, each.file) == each.name);
        CHECK(log.count(each.warning) == (each.name.empty() ? 1 : 0));
    }

    // An update may have no RomFS of its own. Then path 5 must lead to the game's again.
    game.update->romfs.reset();
    CHECK(name_of(self, {}, {5}) == "romfs:/");

    CHECK(open_archive(self) == Words{0x080C00C0, 0, 1, 0});
    CHECK(user({0x08040142, 0, 1, 0, 1, 0}) == Words{0x08040040, 0xE0C04702});
    // The handle is 64 bits wide. Here its upper word is 1, so this is not the archive that was
    // opened, even though the lower word fits.
    CHECK(file_from(user({0x080201C2, 0, 1, 1, 1, 0})) == 0xC8A0445A);
    // A write to the game's content reports success, with 0 bytes written.
    CHECK(write(file_from(user({0x080201C2, 0, 1, 0, 1, 0})), 4) == Words{0x08030082, 0, 0, 0x4A, buffer});
}

TEST_CASE_FIXTURE(Files, "the system's font is also a file, whose pointers count from its start") {
    const auto font_file = [&] {
        const u32 opened = open_content(ncch, {0x14002, 0x0004009B, 0}, {0, 0, 0});
        const auto& archive = std::get<file_source::Owned>(system.fs.files.at(opened).source).bytes;
        const std::string packed = files_in_level3(archive).at("cbf_std.bcfnt.lz");
        std::string plain;
        // After a header of 4 bytes, each group is a flag byte and 8 plain bytes, so 16 bytes of
        // font take 4 + 2 * 9 = 22. This holds because the service packs the font without any back
        // references; a packer that made some would need a real decoder here.
        for (size_t at = 4; at < packed.size(); at += 9) plain += packed.substr(at + 1, 8);
        // The header holds the unpacked size above the type byte 0x11, which also proves that no
        // group was lost.
        CHECK(base::load<u32>(base::bytes_of(packed).data()) == (plain.size() << 8 | 0x11));
        return plain;
    };
    // Without a "shared_font.bin" in the data folder, there still has to be a font in the file.
    const auto stand_in = font_file();
    CHECK(stand_in.starts_with("CFNT"));

    // The font begins 0x80 bytes into the image. With a base of 0 - 0x80, which wraps around, its
    // pointers come out as offsets from that beginning. The player's image is built for
    // 0x12340000, so the service has to convert it.
    auto expected = build_cfnt_image(0 - 0x80, build_bitmap_font());
    put_file(*this / "shared_font.bin", build_cfnt_image(0x12340000, build_bitmap_font()));
    // Byte 3 of the font, at 0x80 + 3, is the last letter of its magic, which differs between the
    // image in memory and the file.
    expected[0x83] = 'T';
    CHECK(font_file() == base::text_of(expected).substr(0x80));
}

TEST_CASE_FIXTURE(Files, "reads are cut to the file, and queue for their medium") {
    const auto image = std::make_shared<fs::RomImage>(std::vector<u8>(0x3000, 7));
    // The range starts at 0x1000 and claims 0x2800 bytes, so it runs to 0x3800 and is 0x800 longer
    // than the image of 0x3000 bytes.
    system.fs.files[10] = {"cut", file_source::ImageRange{image, 0x1000, 0x2800}};
    const u32 host = create_on_card(u"file");
    write(host, 0x1000);
    // Moves the clock past the write above, or the first read of the card would have to wait for
    // it.
    cpu.cycles = 1'000'000;

    CHECK(read(10, 0, 0x1000) == Words{0x08020082, 0, 0x1000, 0x1000C, buffer});
    // The last byte of the read has arrived, and the one behind it is untouched.
    CHECK(read_bytes(buffer + 0xFFF, 2) == std::vector<u8>{7, 0});
    CHECK(wakes_after() == 259'479);
    read(10, 0x1000, 0x1000);
    // The second read starts when the first is done: 2 * 259,479 = 518,958. The read from the card
    // below takes the single time, as the card has a queue of its own.
    CHECK(wakes_after() == 518'958);
    // The time depends on the bytes that are delivered, not on those asked for, so this costs as
    // much as a read of 0x1000.
    CHECK(read(host, 0, 0xFFFFFFFF)[2] == 0x1000);
    CHECK(wakes_after() == 259'479);

    // Later than both queues, which end at 1,518,958 at the latest.
    cpu.cycles = 2'000'000;
    const LogCapture log;
    // Within the range but past the image: 0x1000 + 0x1FFF + 2 = 0x3001. Nothing is delivered, not
    // even the one byte that exists, and the thread sleeps for the fixed part of the time,
    // 177,791.
    CHECK(read(10, 0x1FFF, 2)[2] == 0);
    CHECK(log.has("fs: read past the end of the ROM image"));
    CHECK(wakes_after() == 177'791);

    to_file(host, {0x08080000});
    CHECK(to_file(host, {0x08040000}) == Words{0x080400C0, 0, 0, 0});
    CHECK(read(host, 0, 1)[2] == 0);
    // The closed file answers with nothing, but its read still waits behind the empty one before
    // it.
    CHECK(wakes_after() == 2 * 177'791);
}

TEST_CASE_FIXTURE(Files, "no read waits for others longer than it takes itself, and a write takes as long") {
    system.fs.files[10] = {"music", file_source::Owned{std::vector<u8>(0x1000)}};
    // Far more than a read takes, as when a title streams a whole level in the background.
    const u64 level_ends = cpu.cycles + 300'000'000;
    system.fs.rom_busy_until = level_ends;
    read(10, 0, 0x1000);
    // The wait is capped at the read's own time: 259,479 of waiting and 259,479 of reading. The
    // end of the long read stays where it was.
    CHECK(wakes_after() == 518'958);
    CHECK(system.fs.rom_busy_until == level_ends);

    const u32 host = create_on_card(u"file");
    write(host, 0x1000);
    CHECK(wakes_after() == 259'479);
    read(host, 0, 0x1000);
    // Reads and writes of the card share a queue, so this read waits for the write first.
    CHECK(wakes_after() == 518'958);
}

TEST_CASE_FIXTURE(Files, "a title that commits a large file without a pause sleeps meanwhile") {
    const std::filesystem::path save = in_user_dir("savedata/00000000000000AB");
    put_file(save / "a", std::string(1 << 20, 'a'));
    system.fs.keeper = std::make_shared<SaveKeeper>(save);
    open_archive(save_data);
    // A rename is enough to make the large file count as changed. The commit is action 0 of
    // command 0x080D.
    const auto change_and_commit = [&](const std::string& from, const std::string& to) {
        REQUIRE(on_entry(0x0805, 1, from, to) == 0);
        REQUIRE(user({0x080D0144, 1, 0, 0, 0, 0, 0x1A, file_path, 0x1C, buffer})[1] == 0);
    };
    change_and_commit("a", "b");
    // A single commit costs the title no time. The one that follows at once does, with one
    // nanosecond for each byte of the file, here 1,048,576.
    CHECK_FALSE(kernel.threads.at(0).deadline);
    change_and_commit("b", "a");
    CHECK(wakes_after() == ns_to_ticks(1 << 20));
}

TEST_CASE_FIXTURE(Files, "copies of files share one limit, and take the time of a read") {
    system.fs.files[10] = {"owned", file_source::Owned{std::vector<u8>(100 << 20)}};
    const auto copy_half = [&] { return file_from(to_file(10, {0x08010100, 0, 0, 50 << 20, 0})); };
    const u64 before = cpu.cycles;
    // A second session on bytes held in memory copies all 100 MiB of them, and the thread sleeps
    // as if it had read them.
    const u32 second = file_from(to_file(10, {0x080C0000}));
    CHECK(kernel.threads.at(0).deadline.value() - before > 2'000'000'000);
    // The result is dropped, but the session stays open and keeps its copy, so the copies now hold
    // 150 MiB. Neither 50 nor 100 more may fit.
    copy_half();
    // A copy that is refused takes no time, as nothing was copied.
    const auto deadline = kernel.threads.at(0).deadline;
    for (const u32 refused : {copy_half(), file_from(to_file(10, {0x080C0000}))})
        CHECK(refused == 0xD960442C);
    CHECK(kernel.threads.at(0).deadline == deadline);
    // Closing a session gives its 100 MiB back, so that another half fits again.
    to_file(second, {0x08080000});
    CHECK(to_file(copy_half(), {0x08040000}) == Words{0x080400C0, 0, 50 << 20, 0});
}

TEST_CASE_FIXTURE(Files, "what the game's file has lost is an error each time, and the rest still reads" *
                             doctest::skip(base::on_windows)) {
    put_file(*this / "game", std::string(0x4000, 'x'));
    system.fs.files[10] = {"game", file_source::ImageRange{*fs::RomImage::open(*this / "game"), 0, 0x4000}};
    REQUIRE(base::set_file_size(*this / "game", 0x1000));
    // The file on disk now ends at 0x1000. The repeated offset shows that a failure stays a
    // failure, and the error reply has no count of bytes.
    for (const u32 offset : {0x2000, 0x2000, 0x1800})
        CHECK(read(10, offset, 0x1000) == Words{0x08020040, 0xD960442C});
    CHECK(read(10, 0, 0x1000)[2] == 0x1000);
}

TEST_CASE_FIXTURE(Files, "each session of a file is closed for itself") {
    const u32 first = create_on_card(u"file");
    // The sessions form a chain, each opened from the one before. Closing the first must not take
    // the file from the two that came from it.
    const u32 second = file_from(to_file(first, {0x080C0000}));
    const u32 third = file_from(to_file(second, {0x080C0000}));
    write(second, 4);
    CHECK(to_file(first, {0x08080000}) == Words{0x08080040, 0});
    CHECK(read(first, 0, 4)[2] == 0);
    CHECK(read(third, 0, 4)[2] == 4);
    to_file(third, {0x08080000});
    CHECK(to_file(second, {0x08040000}) == Words{0x080400C0, 0, 4, 0});
    // A session opened from a closed one is closed as well, and reads nothing.
    CHECK(read(file_from(to_file(first, {0x080C0000})), 0, 4)[2] == 0);
}

TEST_CASE_FIXTURE(Files, "a part of any kind of file is a file") {
    std::vector<u8> bytes(0x60);
    // Each byte holds its own offset, so a read from the wrong place shows in the values.
    std::iota(bytes.begin(), bytes.end(), u8{0});
    const auto image = std::make_shared<fs::RomImage>(bytes);
    // Two extents that meet at 0x30, one from the image and one from bytes in memory.
    const auto overlay = std::make_shared<fs::LayeredRomFs>(
        fs::LayeredRomFs{.extents = {{fs::RomFsImageSlice{0}, 0, 0x30},
                                     {fs::RomFsOwnedBytes{{bytes.begin() + 0x30, bytes.end()}}, 0x30, 0x30}},
                         .size = bytes.size()});
    const u32 host = create_on_card(u"file");
    write_bytes(buffer, bytes);
    write(host, 0x60);
    system.fs.files[110] = {"range", file_source::ImageRange{image, 0, bytes.size()}};
    system.fs.files[111] = {"owned", file_source::Owned{bytes}};
    system.fs.files[112] = {"layered", file_source::Layered{overlay, image}};

    for (const u32 file : {host, 110u, 111u, 112u}) {
        // One start in each extent, and 0x2C, whose 8 bytes run to 0x34 and so cross the border at
        // 0x30.
        for (const u8 start : {0x08, 0x2C, 0x40}) {
            const u32 part = file_from(to_file(file, {0x08010100, start, 0, 8, 0}));
            CHECK(to_file(part, {0x08040000}) == Words{0x080400C0, 0, 8, 0});
            // Asks for 0x60 bytes from offset 4 of a part that has 8. The 4 that are left must
            // arrive, and none of the file behind the part.
            CHECK(read(part, 4, 0x60)[2] == 4);
            CHECK(read_bytes(buffer, 4) ==
                  std::vector<u8>{u8(start + 4), u8(start + 5), u8(start + 6), u8(start + 7)});
        }
        // The size has 1 in its upper word, which makes 4 GiB. It is cut to what is left of the
        // file, 0x60 - 0x50 = 0x10.
        const u32 rest = file_from(to_file(file, {0x08010100, 0x50, 0, 0, 1}));
        CHECK(to_file(rest, {0x08040000})[2] == 0x10);
    }
    CHECK(to_file(99, {0x08010100, 0, 0, 1, 0}) == Words{0x08010040, 0xC8A0445A});
}

TEST_CASE_FIXTURE(Files, "a title knows its medium, and that extra data has room") {
    const auto medium = [&] { return user({0x08680000}); };
    system.title.game.emplace(open_packaged("game.cia"));
    // An installed title reports medium 1, and a game card 2.
    CHECK(medium() == Words{0x08680080, 0, 1});
    system.title.game.emplace(open_packaged("game.cci"));
    CHECK(medium() == Words{0x08680080, 0, 2});
    CHECK(user({0x082F0040, 1}) == Words{0x082F0140, 0, 0xAB, 0, 2, 0});
    CHECK(user({0x08540100, 1, 2, 3, 0}) == Words{0x08540180, 0, 0x80000, 0, 0x80000, 0, 0x4000});
}

TEST_CASE_FIXTURE(Files, "no open file is led out by a link that gets another meaning" *
                             doctest::skip(base::on_windows)) {
    put_file(in_user_dir("keys"), "secret");
    put_file(in_user_dir("sdmc/keys"), "own");
    put_file(in_user_dir("sdmc/deep/er/file"), "");
    std::filesystem::create_symlink("..", in_user_dir("sdmc/deep/up"));
    std::filesystem::create_symlink("deep/er", in_user_dir("sdmc/b"));
    // For now "b" leads to "deep/er", so two steps up from there are the card's root, and "a" is
    // the card's own "keys" with the 3 bytes "own".
    std::filesystem::create_symlink("b/../../keys", in_user_dir("sdmc/a"));
    open_archive(sd_card);
    REQUIRE(on_entry(0x0809, 1, "d") == 0);
    const u32 gone = create_on_card(u"d/keys"), linked = create_on_card(u"a");
    CHECK(read(linked, 0, 8)[2] == 3);

    CHECK(on_entry(0x0807, 1, "d") == 0);
    // Moved up to the root of the card, the link ".." means the user folder, so "d/keys" would now
    // be the secret file.
    CHECK(on_entry(0x080A, 1, "deep/up", "d") == 0);
    CHECK(on_entry(0x0807, 1, "b") == 0);
    // With a real folder as "b", the two steps up from it end in the user folder, so "a" would
    // lead to the secret file too. Both files were opened before that and must now refuse to read
    // and write.
    CHECK(on_entry(0x0809, 1, "b") == 0);
    for (const u32 file : {gone, linked}) {
        CHECK(read(file, 0, 8)[2] == 0);
        CHECK(write(file, 4)[2] == 0);
    }
    CHECK(base::text_of(*base::read_file(in_user_dir("keys"))) == "secret");
}

TEST_CASE_FIXTURE(Files, "a large read arrives whole, after what the renderer drew there") {
    constexpr u32 size = 5 << 20;
    std::vector<u8> bytes(size + 1);
    // The pattern repeats every 251 bytes, which does not divide the usual block sizes, so a block
    // that is swapped or repeated is noticed.
    for (u32 at = 0; at < bytes.size(); ++at) bytes[at] = static_cast<u8>(at % 251);
    put_file(in_user_dir("sdmc/large"), bytes);
    memory.map_physical(vram_virtual_base, vram_base, vram_size, permission::read_write, MemoryState::Static);
    FakeRenderer& renderer = FakeRenderer::install(system.gpu);
    // The renderer writes back into the last word of the target. If that happened after the read
    // instead of before, 0xBAD would replace the end of the file's data.
    renderer.on_write_back = [&](gpu::GpuMemoryView&, gpu::GuestRange) {
        write_words(vram_virtual_base + size - 4, {0xBAD});
    };

    // Offset 1 leaves exactly 5 MiB of the file, and the request for all of the video memory is
    // cut to that.
    CHECK(read(create_on_card(u"large"), 1, vram_size, vram_virtual_base)[2] == size);
    CHECK(std::ranges::equal(read_bytes(vram_virtual_base, size), std::span(bytes).subspan(1)));
    CHECK_FALSE(renderer.calls.empty());
}

TEST_CASE_FIXTURE(Files, "a write stores what the renderer drew") {
    // The buffer is filled when the write-back is asked for. The file can only hold "xxx" if that
    // happens before its bytes are taken.
    FakeRenderer::install(system.gpu).on_write_back = [&](gpu::GpuMemoryView&, gpu::GuestRange range) {
        write_bytes(range.address, std::vector<u8>(range.size, 'x'));
    };
    write(create_on_card(u"photo"), 3);
    CHECK(base::text_of(*base::read_file(in_user_dir("sdmc/photo"))) == "xxx");
}

TEST_CASE_FIXTURE(Files, "a write that is not stored is told to the title") {
    const u32 file = create_on_card(u"file");
    CHECK(write(file, 8) == Words{0x08030082, 0, 8, 0x8A, buffer});
    const LogCapture log;
    // The descriptor has the size above its low 4 bits. 0x10000001 does not fit there in 32 bits,
    // so 0x1A is left of it.
    CHECK(write(file, 0x10000001) == Words{0x08030082, 0xD960442C, 0, 0x1A, buffer});
    // The upper word makes this 2^63 bytes. It is refused, and the file keeps its 8 bytes.
    CHECK(to_file(file, {0x08050080, 0, 0x80000000})[1] == 0xC86044D2);
    CHECK(*base::size_of_file(in_user_dir("sdmc/file")) == 8);

    // On a full disk, the bytes still fit into the library's buffer. The failure only shows when that is
    // written out.
    const std::filesystem::path full = base::on_windows ? path : "/dev/full";
    // The same failure has two answers: save data reports a general error, and the card reports
    // that it is full. On Windows the target is a folder instead, which cannot be written for
    // another reason, so both give the general one.
    system.fs.files[file].source = file_source::HostFile{full, ArchiveId::save_data};
    CHECK(write(file, 8) == Words{0x08030082, 0xD960442C, 0, 0x8A, buffer});
    system.fs.files[file].source = file_source::HostFile{full, ArchiveId::sd_card};
    CHECK(write(file, 8)[1] == (base::on_windows ? 0xD960442C : 0xC86044D2));
    // The three writes that failed, of which the first was the oversized one.
    CHECK(log.count("fs: writing ") == 3);
}

TEST_CASE_FIXTURE(Files, "an open save that vanishes is not made again, and the player is told once") {
    const u32 file = create_on_card(u"save");
    write(file, 8);
    std::filesystem::rename(in_user_dir("sdmc"), in_user_dir("synced"));
    for (int again = 0; again < 2; ++again) {
        // The session stays open, but writing must not bring the folder back, as the real save is
        // still in the other place.
        CHECK(write(file, 4) == Words{0x08030082, 0xD960442C, 0, 0x4A, buffer});
        CHECK(to_file(file, {0x08050080, 4, 0})[1] == 0xD960442C);
    }
    CHECK_FALSE(base::path_exists(in_user_dir("sdmc")));
    REQUIRE(system.diagnostics.untold.size() == 1);
    CHECK(system.diagnostics.untold[0].find("was moved or deleted meanwhile") != std::string::npos);

    std::filesystem::rename(in_user_dir("synced"), in_user_dir("sdmc"));
    // The same session works again as soon as the file is back. Its size stays 8, because writing
    // 4 bytes at the start does not shorten it.
    CHECK(write(file, 4)[1] == 0);
    CHECK(*base::size_of_file(in_user_dir("sdmc/save")) == 8);
}

TEST_CASE_FIXTURE(Files, "the player hears once of a save whose place cannot be written to") {
    // A file is where the folder of all saves should be, so no save folder can be made below it.
    put_file(in_user_dir("savedata"), "in the way, as a folder of somebody else's would be");
    for (int again = 0; again < 2; ++again)
        CHECK(user({0x084C0242, save_data, 1, 0, 0x200, 4, 8, 0, 0, 1})[1] == 0xD960442C);
    REQUIRE(system.diagnostics.untold.size() == 1);
    CHECK(system.diagnostics.untold[0].starts_with("The game can't save everything in "));
}

TEST_CASE_FIXTURE(Files, "the player hears of two copies of a game that begin their first save") {
    const std::filesystem::path save = in_user_dir("savedata/00000000000000AB");
    REQUIRE(base::create_folders(save.parent_path()));
    // The messages are not cleared between the passes, so the one without a second copy has to
    // come first.
    for (const bool is_shared : {false, true}) {
        CAPTURE(is_shared);
        system.fs.keeper = std::make_shared<SaveKeeper>(save);
        // Holds the lock for the rest of the pass, as another running copy of the game would.
        const auto other_copy = is_shared ? *lock_save(save) : std::nullopt;
        CHECK(user({0x084C0242, save_data, 1, 0, 0x200, 4, 8, 0, 0, 1})[1] == 0);
        CHECK(system.diagnostics.untold.size() == (is_shared ? 1 : 0));
        system.fs.keeper.reset();
        REQUIRE(base::remove_tree(save));
    }
}

TEST_CASE_FIXTURE(Files, "a title hears that the disk is full while other programs still have room") {
    put_file(in_user_dir("savedata/00000000000000AB/file"), "");
    const auto result_of_filling = [&](u32 archive) {
        const auto disk = std::filesystem::space(path);
        // The file would fit, but leaves just 100 MiB free, or a 32nd of the disk if that is less,
        // as on disks below 3200 MiB. The service has to refuse it for the sake of that rest.
        const u64 size = disk.available - std::min<u64>(100 << 20, disk.capacity / 32);
        const u32 result = user({0x08080202, 0, archive, 0, 3, put_text(file_path, "large"), 0,
                                 static_cast<u32>(size), static_cast<u32>(size >> 32), 0, file_path})[1];
        // If the file was made after all, it has to go, or the next try would find its name taken.
        if (result == 0) on_entry(0x0804, archive, "large");
        return result;
    };
    open_archive(sd_card);
    open_archive(save_data);
    // Other programs may free some of the disk just then.
    CHECK(eventually([&] { return result_of_filling(1) == 0xC86044D2; }));
    CHECK(eventually([&] { return result_of_filling(2) == 0xD960442C; }));
    // A refused file leaves nothing behind, not even an empty one.
    CHECK(*base::list_folder(in_user_dir("sdmc")) == std::vector{in_user_dir("sdmc/3ds")});

    const u32 file = create_on_card(u"small");
    // 0x1000000 in the upper word makes 2^56 bytes.
    CHECK(to_file(file, {0x08050080, 0, 0x1000000})[1] == 0xC86044D2);
    // One message for the card and one for the save, however often the attempts were repeated.
    CHECK(system.diagnostics.untold.size() == 2);
    for (const std::string& message : system.diagnostics.untold)
        CHECK(message.find("has too little room") != std::string::npos);
}

TEST_CASE_FIXTURE(Files, "saves below an id in lower case are found on every system") {
    put_file(in_user_dir("savedata/00000000000000ab/file"), "save");
    put_file(in_user_dir("extdata/00000000000000cd/file"), "extra");
    CHECK(open_archive(save_data)[1] == 0);
    CHECK(open_archive(extra_data, {1, 0xCD, 0})[1] == 0);
    // The first handle is the save and the second the extra data.
    for (const u32 archive : {1, 2}) CHECK(on_entry(0x0802, archive, "file") == 0);
    put_file(*this / "cheats/00000000000000ab.txt", "[A]\n1");
    CHECK(load_cheat_file(cheat_file_path(path, 0xAB)).size() == 1);
}

TEST_CASE_FIXTURE(Files, "a folder of the card is read once for many new files, and again after a change") {
    open_archive(sd_card);
    const LogCapture log(base::LogLevel::trace);
    constexpr u32 count = 300;
    // Each round leaves the folder as it was, with "moved" free again, and uses a different
    // spelling for each step, so the known names have to follow every change.
    for (u32 i = 0; i < count; ++i) {
        CHECK(on_entry(0x0808, 1, fmt::format("New{}", i)) == 0);
        CHECK(on_entry(0x0808, 1, fmt::format("NEW{}", i)) == 0xC82044BE);
        CHECK(on_entry(0x0805, 1, fmt::format("new{}", i), "moved") == 0);
        CHECK(on_entry(0x0804, 1, "MOVED") == 0);
    }
    // The rounds make 1200 requests, but fewer than 30 of them may read the folder. Reading it
    // each time would make many new files ever slower.
    CHECK(log.count("reading the names in") < count / 10);

    // This goes past the service, so the names it remembers are out of date, and it may take a
    // moment to notice.
    put_file(in_user_dir("sdmc/SONG.OGG"), "copied in by the player");
    CHECK(eventually([&] { return on_entry(0x0802, 1, "song.ogg") == 0; }));
}

TEST_CASE_FIXTURE(Files, "a directory hands out its entries in the order of their bytes") {
    put_file(in_user_dir("sdmc/readme.first.text"), "12345");
    put_file(in_user_dir("sdmc/Save.bak/inside"), "");
    create_on_card(u"\U0001F3AE");
    open_archive(sd_card);
    const u32 directory = file_from(user({0x080B0102, 1, 0, 1, 0, 0, 0}));
    // Added by hand, as a name of 300 bytes is longer than file systems usually allow. It shows
    // what happens to a name that does not fit.
    system.fs.directories.at(directory).entries.push_back({std::string(300, 'x')});
    const auto list = [&](u32 count) {
        return request(IpcTarget{"FSDirectory", directory}, {0x08010042, count, 0xC, buffer});
    };
    const auto text_at = [&](u32 offset, u32 size) {
        return std::string(base::text_of(read_bytes(buffer + offset, size)));
    };

    using namespace std::string_literals;
    CHECK(list(2) == Words{0x08010082, 0, 2, 0xC, buffer});
    // An entry has 0x228 bytes, with the short name at 0x20C. A folder's name is not split at the
    // dot, so ".BAK" stays in the 8 letters of the name.
    CHECK(text_at(0x20C, 0x1C) == "SAVE.BAK\0\0\0\0\0\0\1\0\1\0\0\0\0\0\0\0\0\0\0\0"s);
    // For a file, the last dot counts: "readme.first" is cut to 8 letters and "text" to 3. The
    // size, 5, stands at the end.
    CHECK(text_at(0x228 + 0x20C, 0x1C) == "README.F\0\0TEX\0\1\0\0\0\1\0\5\0\0\0\0\0\0\0"s);
    // Two entries are left, and no more are written, however many were asked for.
    CHECK(list(0xFFFFFFFF)[2] == 2);
    // The name is a single character beyond 16 bits, stored as the surrogates D83C and DFAE, with
    // the first in the lower half of the word.
    CHECK(read_words(buffer, 2) == Words{0xDFAED83C, 0});
    // The field has 0x20C / 2 = 262 units, so the long name is cut to 261 and the terminating
    // zero.
    CHECK(text_at(0x228 + 0x208, 4) == "x\0\0\0"s);
    CHECK(list(1)[2] == 0);
}

TEST_CASE_FIXTURE(Files, "a hostile state reaches nothing outside the user folder") {
    const auto victim = *this / "victim";
    put_file(victim / "file", "mine");
    // Different ways to name a folder that extra data must not use: outside the user folder,
    // outside it through "..", the user folder itself and the one above it.
    const std::filesystem::path roots[] = {victim, in_user_dir("../victim"), in_user_dir("sdmc/../../victim"),
                                           *this / "user", in_user_dir("..")};
    u32 key = 0;
    for (const auto& root : roots) {
        system.fs.archives[++key] = {.id = ArchiveId::extra_data, .root = root};
        system.fs.files[key] = {"", file_source::HostFile{root / "file"}};
    }
    system.fs.archives[10] = {.id = ArchiveId::save_data, .root = victim};
    system.fs.archives[11] = {.id = ArchiveId::sd_card, .root = victim};
    // The result is false because some roots could not be accepted. Save data and the card are not
    // taken from the state at all, but get the places that belong to the user folder and the given
    // program id.
    CHECK_FALSE(system.fs.rebind_user_dir(0xCD));
    CHECK(system.fs.archives[10].root.value() == in_user_dir("savedata/00000000000000CD"));
    CHECK(system.fs.archives[11].root.value() == in_user_dir("sdmc"));

    write_bytes(file_path, {'f', 'i', 'l', 'e'});
    for (; key > 0; --key) {
        // Tries to make the root and to delete "file" in it. The results do not matter here, as
        // the checks at the end look at the disk.
        user({0x08090182, 0, key, 0, 1, 0});
        user({0x08040142, 0, key, 0, 3, 4, 0, file_path});
        CHECK(read(key, 0, 4)[2] == 0);
    }
    for (const auto& [id, file] : system.fs.files) write(id, 2);
    CHECK(write(1, 2)[1] == 0xD960442C);
    CHECK(*base::read_text_file(victim / "file") == "mine");
    // Nothing new may have appeared beside the user folder either.
    CHECK(*base::list_folder(path) == std::vector{*this / "user", victim});
}

TEST_CASE_FIXTURE(Files, "an endless path is refused, and never taken for its beginning") {
    // The name is longer than the service reads. If it were cut instead, the file "save" would be
    // made, which is not the one that was asked for.
    const std::string name = "save" + std::string(0x9000, '/') + "other";
    memory.write_bytes(file_path, base::bytes_of(name));
    CHECK(user({0x08030204, 0, sd_card, 1, 0, 3, 0xFFFFFFFF, 6, 0, 0, 0, 0, file_path})[1] == 0xE0E046BE);
    CHECK(*base::list_folder(in_user_dir("sdmc")) == std::vector{in_user_dir("sdmc/3ds")});
}
