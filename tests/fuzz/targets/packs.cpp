// A texture pack's folder: its names, its pack.json, and every picture that it then offers.
// Watches: gpu/pack/*.cpp base/image/@(image|png).cpp base/text.cpp
#include "base/image/image.h"
#include "fuzz/folders.h"
#include "gpu/pack/pack.h"
#include "support/sandbox.h"

namespace {

// Lays the input out as a texture pack's folder, loads the pack, and reads each picture it lists,
// with no side allowed over this limit. Folders without a pack and pictures that can't be read are
// accepted; one that is read must have sound levels.
constexpr u32 max_side = 8;

// The running size is also the offset at which the next level must start. An 8x8 level takes 256
// bytes, so a 4x4 one after it starts at 256 and ends at 320, which must then be the number of
// pixel bytes.
void check_levels(const gpu::PackPicture& picture) {
    u64 size = 0;
    for (const gpu::PictureLevel& level : picture.levels) {
        promised(level.offset == size && std::max(level.width, level.height) <= max_side,
                 "levels follow each other, and fit the renderer");
        size += u64{level.width} * level.height * 4;
    }
    promised(size == picture.pixels.size(), "a picture has all its pixels");
}

std::vector<u8> noisy_png(u32 width, u32 height) {
    std::vector<u8> rgba(width * height * 4);
    // The values run from 0 to 252 in steps of 42, and a cycle of 7 against 4 channels makes
    // neighbouring pixels differ.
    for (size_t i = 0; i < rgba.size(); ++i) rgba[i] = static_cast<u8>(i % 7 * 42);
    return *base::encode_png(rgba, width, height);
}

struct Packs : FuzzTarget {
    Seeds seeds() override {
        const Input json =
            base::bytes_of("\xEF\xBB\xBF"
                           R"({"options": {"use_new_hash": false, "flip_png_files": false}, // a
            /* b */ "textures": {"0x1F": "x\\a.png", " 2e": ["a.png", 1.5e3, null], "no\u00e9": {}}})");
        // Sides of 19 and 33 are over max_side, so these pictures can't pass at their full size.
        return {folder_as_input({{"inner/pack.json", json}, {"inner/x/a.png", noisy_png(19, 5)}}),
                folder_as_input({{"tex1_8x8_00000000000000AB_0_mip0.png", noisy_png(8, 8)},
                                 {"b/tex1_8x8_0xAB_13.PNG", noisy_png(1, 33)},
                                 {"tex1_8x8_AC_0.norm.png", {}},
                                 {"c.dds", {}}})};
    }

    void feed(Input input) override {
        lay_out_folder(folder / "textures", input);
        const auto pack = gpu::load_texture_pack(folder / "textures");
        if (!pack) return;
        for (const auto& [hash, entry] : pack->pictures) {
            const auto picture = gpu::read_pack_png(entry->path, entry->flip_on_read, max_side);
            if (succeeded(picture)) check_levels(*picture);
        }
    }

    TempFolder folder;
};

const Listed<Packs> listed("packs");

} // namespace
