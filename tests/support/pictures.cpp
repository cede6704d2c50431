/*
 * Writes test output to a folder that an environment variable names, and encodes RGBA pixels as
 * PNG. `keep_picture` hands its encoder to `keep_file` as a callback, so nothing is encoded unless
 * the variable is set and the folder could be made.
 */
#include "support/pictures.h"

#include <zlib.h>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"

namespace {

void append_chunk(std::vector<u8>& png, std::string_view kind, std::span<const u8> content) {
    base::append(png, base::byte_swap(static_cast<u32>(content.size())));
    const size_t start = png.size();
    png.insert(png.end(), kind.begin(), kind.end());
    png.insert(png.end(), content.begin(), content.end());
    // The checksum covers the kind and the content but not the length, so it starts where the kind
    // was appended. PNG numbers are big-endian, hence the swaps.
    base::append(png, base::byte_swap(static_cast<u32>(crc32_z(0, png.data() + start, png.size() - start))));
}

std::vector<u8> encode_png(std::span<const u8> rgba, u32 width, u32 height) {
    std::vector<u8> header, rows;
    base::append(header, base::byte_swap(width));
    base::append(header, base::byte_swap(height));
    header.insert(header.end(), {8, 6, 0, 0, 0}); // 8 bits a channel, RGBA, nothing optional

    for (u32 y = 0; y < height; ++y) {
        // Each row gains a leading filter byte, so a 2x2 picture gives 2 * (1 + 8) = 18 bytes to
        // compress.
        const auto row = rgba.subspan(size_t{y} * width * 4, width * 4);
        rows.push_back(0); // no filter
        rows.insert(rows.end(), row.begin(), row.end());
    }
    uLongf packed_size = compressBound(rows.size());
    std::vector<u8> packed(packed_size);
    compress(packed.data(), &packed_size, rows.data(), rows.size());
    // `compress` has replaced the upper bound in `packed_size` with the length it used. Without
    // the cut, the chunk would end in unused zeros.
    packed.resize(packed_size);

    std::vector<u8> png = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    append_chunk(png, "IHDR", header);
    append_chunk(png, "IDAT", packed);
    append_chunk(png, "IEND", {});
    return png;
}

} // namespace

void keep_file(std::string_view name, const std::function<std::vector<u8>()>& make) {
    const auto folder = base::environment_variable("MORVEK_TEST_PICTURES");
    if (!folder) return;
    const auto path = base::text_to_path(fmt::format("{}/{}", *folder, name));
    auto written = base::create_folders(path.parent_path());
    if (written) written = base::write_file(path, make());
    if (!written) throw std::runtime_error(written.error().message);
}

void keep_picture(std::string_view name, std::span<const u8> rgba, u32 width, u32 height) {
    keep_file(fmt::format("{}.png", name), [&] { return encode_png(rgba, width, height); });
}
