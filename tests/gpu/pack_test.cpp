// A texture pack from its folder to the pictures that a renderer gets.
#include "gpu/pack/pack.h"

#include <doctest/doctest.h>

#include "base/city_hash.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/image/image.h"
#include "gpu/fragment/texture_cache.h"
#include "gpu/pack/names.h"
#include "support/eventually.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

using namespace gpu;

namespace {

using Index = std::map<u64, std::string>;

// A temporary pack folder and a log that records from the start of the case. The helpers write
// files into it and load or parse them with the real functions, so each test states only names,
// contents and the expected result.
struct PackFolder {
    std::filesystem::path put(std::string_view name, std::string_view contents = "") {
        REQUIRE(base::create_folders((folder / name).parent_path()).ok());
        REQUIRE(base::write_file(folder / name, contents).ok());
        return folder / name;
    }

    // The file is a.png each time, so a second call replaces the first picture. All four channels
    // are 77, which averaging must leave unchanged.
    std::filesystem::path put_png(u32 width, u32 height) {
        REQUIRE(
            base::write_png(folder / "a.png", std::vector<u8>(4 * width * height, 77), width, height).ok());
        return folder / "a.png";
    }

    // Gives the hashes that the loaded pack knows with their paths relative to the folder, or an
    // empty map when no pack was loaded.
    Index index() {
        Index names;
        const auto pack = load_texture_pack(folder.path);
        if (!pack) return names;
        for (const auto& [hash, entry] : pack->pictures)
            names[hash] = entry->path.lexically_relative(folder.path).generic_string();
        return names;
    }

    PackJson json(std::string_view text) { return parse_pack_json(put("pack.json", text)); }

    TempFolder folder;
    LogCapture log;
};

} // namespace

TEST_CASE_FIXTURE(PackFolder, "pictures get their hashes from their names, and the first in the walk wins") {
    CHECK_FALSE(load_texture_pack(folder / "missing"));
    for (const char* useless :
         {"tex1_8x8_1_0.b.c.png", "tex1_8x8_2_0", "tex1_8x8_3_0.NORM.png", "tex1_8x8_4.png",
          "tex1_8xAB_5_0.png", "tex1_8x8_10000000000000006_0.png", "a.DDS", "b.ktx"})
        put(useless);
    CHECK_FALSE(load_texture_pack(folder.path));
    CHECK(log.count("2 pictures of the texture pack in") == 1);

    // Three of the names carry the hash 0x12AB, in different case, with a prefix or with a mip
    // suffix; one is kept and two are left out. The fourth has twenty digits but still fits 64
    // bits, as its first four are zeros.
    for (const char* name : {"tex1_8x8_12ab_13_mip0.png", "tex1_8x8_12AB_13_mip1.png",
                             "tex/tex1_8x8_0x12AB_13.png", "tex1_1x1_0000FFFFFFFFFFFFFFFF_0.old.PNG"})
        put(name);
    // A link back to the pack itself: a walk that followed it would meet the same files again and
    // again. Windows is left out because making links there can need special rights.
    if (!base::on_windows) std::filesystem::create_directory_symlink(folder.path, folder / "loop");
    CHECK(index() == Index{{0x12AB, "tex/tex1_8x8_0x12AB_13.png"},
                           {~u64{0}, "tex1_1x1_0000FFFFFFFFFFFFFFFF_0.old.PNG"}});
    CHECK(log.has(
        "2 pictures, textures hashed as Verev uploaded them, 2 files left out for another of the same hash"));
}

TEST_CASE_FIXTURE(PackFolder, "the nearest pack.json maps hashes to file names anywhere in the pack") {
    put("a/b/pack.json", R"({"textures": {"9": "pic.png"}})");
    // This file is one folder deep and a/b/pack.json two, so this one is used and hash 9 is absent
    // from the index. It also has two byte order marks, comments, and a key with a quote and
    // slashes that must not be taken for a comment.
    put("c/pack.json", "\xEF\xBB\xBF\xEF\xBB\xBF"
                       R"({"textures": /* "x": */ {
        "  0x12AB_old": "sub//dir\\pic.png", "zz\"//": "pic.png", "7": [3, "tex1_8x8_7_0.png", "pic.png"],
        "8": {"a": "pic.png"}}} // the end)");
    put("d/pic.png");
    put("tex1_8x8_7_0.png");
    // Only the last part of "sub//dir\\pic.png" counts, so it leads to d/pic.png. Both files claim
    // hash 7; the other one is the file reported as left out.
    CHECK(index() == Index{{7, "d/pic.png"}, {0x12AB, "d/pic.png"}});
    CHECK(log.has("the texture pack's pack.json is "));
    CHECK(log.has("maps zz\"//, which is not a hash"));
    CHECK(log.has("by their bytes, 1 files left out"));
}

TEST_CASE_FIXTURE(PackFolder, "a pack.json that can be read means the raw hash, unless it says otherwise") {
    // None of these says false outright; even a 0 does not count as false and leaves the raw hash
    // in force.
    for (const char* text : {"[]", R"({"options": {}})", R"({"options": {"use_new_hash": 0}})"})
        CHECK(json(text).hash_mode == HashMode::raw);
    // A comment between key and colon and one that is not closed at the end are both accepted.
    const PackJson said = json(R"({"options"/**/: {"use_new_hash": false, "flip_png_files": false}} /*)");
    CHECK((said.hash_mode == HashMode::upload && !said.flip_png_files));
    // An empty file is treated like a missing one and logs nothing, unlike the broken texts below.
    CHECK(json("").hash_mode == HashMode::upload);
    CHECK(log.messages().empty());

    // The last text opens a million brackets. Parsing stops at the 129th, so the nesting cannot
    // use up the stack.
    for (const std::string& broken :
         std::vector<std::string>{"/* a\nb */{\n} x", "\"\\", "1e999", std::string(1 << 20, '[')})
        CHECK(json(broken).hash_mode == HashMode::upload);
    CHECK(log.count("taking the pack as one without it") == 4);
    CHECK(log.has("at line 2 column 3, "));
    CHECK(log.has("nested too deeply at line 1 column 129, "));
}

TEST_CASE_FIXTURE(PackFolder, "a texture's replacement follows its bytes, by either hash") {
    // The name for the 12x8 picture carries the hash of the texture's own bytes, and the one for
    // the 8x8 picture that of its 256 decoded bytes. White L8 decodes to 0xFF in all four
    // channels, so 64 bytes of it give the same upload.
    const std::vector<u8> bytes(96, 0x5A), other(96, 0x11), upload(8 * 8 * 4, 0xFF), white(64, 0xFF);
    put(fmt::format("tex1_12x8_{:X}_7.png", base::city_hash64(bytes)));
    put(fmt::format("tex1_8x8_{:X}_7.png", base::city_hash64(upload)));
    TextureCache cache;
    const auto replaced = [&](TextureFormat format, u32 width, std::span<const u8> contents) {
        // Every call uses address 0x1000 and one cache, so new contents act as the guest rewriting
        // its texture in place.
        return texture_for_unit(cache, {format, 0x1000, width, 8, 1}, contents).replacement != nullptr;
    };
    CHECK_FALSE(replaced(TextureFormat::L8, 12, bytes));
    set_texture_pack(cache, load_texture_pack(folder.path));
    CHECK(replaced(TextureFormat::L8, 12, bytes));
    CHECK_FALSE(replaced(TextureFormat::L8, 12, other));
    CHECK_FALSE(replaced(TextureFormat{14}, 3, bytes));

    // These are patched, not decoded anew.
    CHECK(replaced(TextureFormat::L8, 8, white));
    // The replacement has to go when the bytes change and come back when they do.
    CHECK_FALSE(replaced(TextureFormat::L8, 8, std::span(other).first(64)));
    CHECK(replaced(TextureFormat::L8, 8, white));
}

TEST_CASE("halving weights colors by alpha and leaves odd edges out") {
    const auto halved = [](std::vector<u8> pixels, u32 width, u32 height) {
        const PictureLevel half = downscale_2x2(pixels, {0, width, height});
        // The half-size level is appended to the pixels, so everything from its offset on is the
        // result.
        return std::vector<u8>(pixels.begin() + half.offset, pixels.end());
    };
    // One opaque white pixel among three clear ones: the colour stays 255, as clear pixels have no
    // weight, and alpha is 255 / 4, rounded to 64.
    CHECK(halved({255, 255, 255, 255, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 2, 2) ==
          std::vector<u8>{255, 255, 255, 64});
    // With no alpha at all the colours are averaged plainly: (10 + 21) / 2 rounds to 16. The third
    // pixel has no partner and is dropped.
    CHECK(halved({10, 0, 1, 0, 21, 0, 0, 0, 99, 99, 99, 99}, 3, 1) == std::vector<u8>{16, 0, 1, 0});
    // Weights 1 and 3 give (10 * 1 + 20 * 3) / 4 = 17.5, rounded to 18.
    CHECK(halved({10, 0, 2, 1, 20, 0, 0, 3, 99, 99, 99, 99}, 1, 3) == std::vector<u8>{18, 0, 1, 2});
}

TEST_CASE_FIXTURE(PackFolder, "a picture is cut down to the largest side, and has all levels below that") {
    const auto whole = read_pack_png(put_png(256, 64), false, 256);
    REQUIRE(whole.ok());
    // Sides of 256, 128 and so on down to 1 make nine levels, and the last is a single pixel of
    // four bytes at the end.
    CHECK(whole->levels.size() == 9);
    CHECK(whole->levels.back().offset + 4 == whole->pixels.size());

    const auto cut = read_pack_png(put_png(8192, 8), false, 2048);
    REQUIRE(cut.ok());
    // Two halvings bring 8192x8 to 2048x2. The larger sizes are not kept, so level 1 follows
    // directly after the first 2048 * 2 * 4 bytes.
    CHECK((cut->width() == 2048 && cut->height() == 2 && cut->levels[1].offset == 2048 * 2 * 4));
    CHECK(cut->pixels == std::vector<u8>(cut->pixels.size(), 77));
    CHECK(read_pack_png(put_png(8193, 1), false, 4096).error().message == "it is 8193x1");
}

TEST_CASE_FIXTURE(PackFolder,
                  "an entry is read on request, again after a release, and never after a failure") {
    const auto entry = std::make_shared<PackEntry>(put_png(2, 2), 1, false);
    // A request returns at once, with nothing until the picture has been read, so it is repeated
    // until one of the expected width comes.
    const auto arrives = [&](u32 width) {
        return eventually([&] {
            const auto picture = entry->request_pack_picture(64);
            return picture && picture->width() == width;
        });
    };
    CHECK_FALSE(entry->request_pack_picture(64));
    // The release comes right after the first request, possibly while the file is being read, and
    // must not keep later requests from getting the picture.
    entry->release_pack_picture();
    CHECK(arrives(2));
    put_png(4, 4);
    // The file is now 4x4, but the picture already held is given out until it is released.
    CHECK(arrives(2));
    entry->release_pack_picture();
    CHECK(arrives(4));

    // Giving up outlasts a release: the broken file written next is not read by this entry, which
    // is why one error in the log is enough for the whole case.
    entry->give_up_pack_picture();
    entry->release_pack_picture();
    put("a.png", "no picture");
    CHECK_FALSE(entry->request_pack_picture(64));
    const auto broken = std::make_shared<PackEntry>(entry->path, 2, false);
    CHECK(eventually(
        [&] { return !broken->request_pack_picture(64) && log.has("a.png, it is no PNG picture"); }));
    CHECK_FALSE(broken->request_pack_picture(64));
    CHECK(log.count("could not read the texture pack's") == 1);
}
