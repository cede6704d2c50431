// The font as a file: the user's dump of a console's, and the form in which the console itself keeps it.
#include "base/bytes.h"
#include "base/files.h"
#include "base/log/log.h"
#include "core/services/shared_font/shared_font.h"

namespace core {

using std::filesystem::path;

namespace {

constexpr base::Log logger{"morvek_core::services::apt"};

} // namespace

std::optional<std::vector<u8>> read_font_dump(const std::optional<path>& data_dir) {
    std::vector<path> folders = {"."};
    if (data_dir) folders.push_back(*data_dir);
    for (const path& folder : folders)
        for (const char* name : {"sysdata/shared_font.bin", "shared_font.bin"}) {
            auto bytes = base::read_file(folder / name);
            if (bytes && holds_shared_font(*bytes)) return std::move(*bytes);
            if (bytes) logger.warn("the shared font dump does not contain a CFNT structure, ignoring it");
        }
    return std::nullopt;
}

std::vector<u8> shared_font_file(const std::optional<path>& data_dir) {
    auto dump = read_font_dump(data_dir);
    std::vector<u8> block = dump ? std::move(*dump) : shared_font_image(0);
    // The address wraps around as a u32 to 0xFFFFFF80, so that block offset 0x80 becomes pointer
    // 0. Content at block offset 0xA0, for example, gets the pointer 0x20, which counts from the
    // font's own start.
    move_font_pointers(block, 0 - font_start);

    const std::span font = std::span(block).subspan(font_start);
    // A dump may carry the magic CFNU, which holds_shared_font accepts as well; the file says CFNT
    // either way.
    std::ranges::copy(std::string_view("CFNT"), font.begin());
    const u32 size = base::ByteReader(font).at<u32>(font_size_field);
    // The size is the font's own claim, so it is capped at the bytes that the block has from the
    // font on.
    return {font.begin(), font.begin() + std::min<size_t>(size, font.size())};
}

} // namespace core
