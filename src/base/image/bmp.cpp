/*
 * Decodes a BMP file held in memory into an `Image`. `decode_bmp` reads the header, refuses kinds
 * and sizes it cannot handle, and only then allocates and fills the pixels: run-length pictures
 * through `read_runs`, others through `read_rows`. The reading steps share one `ByteReader` that
 * remembers a failed read, so they return no error themselves and `decode_bmp` asks `ok` after the
 * header and again after the pixels. Rows land in file order and are flipped at the end if the
 * bottom one came first.
 */
#include <bit>

#include "base/bytes.h"
#include "base/image/codecs.h"

namespace base {
namespace {

enum class Packing : u32 { plain = 0, runs_of_8 = 1, runs_of_4 = 2, masks = 3, masks_with_alpha = 6 };

constexpr u32 file_header_size = 14;
/// The sizes of the second header that matter: the oldest, the usual one, and the first with a mask for
/// alpha.
constexpr u32 old_header_size = 12, usual_header_size = 40, alpha_header_size = 56;
constexpr u32 opaque = 0xFF000000;

struct Header {
    u32 pixels_offset, size;
    /// A negative height says that the top row comes first.
    i64 width, height;
    u16 depth;
    Packing packing = Packing::plain;
    u32 palette_size = 0;
};

/// Where red, green, blue and alpha lie in a pixel of 16 bits or more.
using Masks = std::array<u32, 4>;
/// Colours, each as a pixel of an `Image`.
using Palette = std::array<u32, 256>;

// Offsets count from the start of the file, so the second header begins at 14. The oldest one has
// 16-bit sides and neither packing nor palette size, so the defaults stand.
Header read_header(ByteReader& file) {
    Header header{.pixels_offset = file.at<u32>(10), .size = file.at<u32>(14)};
    if (header.size == old_header_size) {
        header.width = file.at<u16>(18);
        header.height = file.at<u16>(20);
        header.depth = file.at<u16>(24);
    } else {
        header.width = file.at<i32>(18);
        header.height = file.at<i32>(22);
        header.depth = file.at<u16>(28);
        header.packing = file.at<Packing>(30);
        header.palette_size = file.at<u32>(46);
    }
    return header;
}

bool is_known(const Header& header) {
    // The old size is the only one allowed below 40. A negative width must be refused here,
    // because `check_size` takes unsigned sides.
    if (header.width < 0 || (header.size != old_header_size && header.size < usual_header_size)) return false;
    switch (header.packing) {
    case Packing::plain:
        // Passes 1, 2, 4, 8, 16, 24 and 32 bits; a depth of 0 has no bit set and fails.
        return header.depth == 24 || (std::has_single_bit(header.depth) && header.depth <= 32);
    case Packing::runs_of_8: return header.depth == 8;
    case Packing::runs_of_4: return header.depth == 4;
    case Packing::masks:
    case Packing::masks_with_alpha: return header.depth == 16 || header.depth == 32;
    }
    // The packing comes straight from the file, so it may be a number that no enumerator names.
    return false;
}

Masks read_masks(ByteReader& file, const Header& header) {
    if (header.packing == Packing::plain)
        return header.depth == 16 ? Masks{0x7C00, 0x03E0, 0x001F, 0} : Masks{0xFF0000, 0x00FF00, 0x0000FF, 0};
    const bool has_alpha = header.size >= alpha_header_size || header.packing == Packing::masks_with_alpha;
    // The masks begin at 14 + 40 = 54, whether a longer header contains them or they follow the
    // usual one.
    return {file.at<u32>(54), file.at<u32>(58), file.at<u32>(62), has_alpha ? file.at<u32>(66) : 0};
}

Palette read_palette(ByteReader& file, const Header& header) {
    Palette palette;
    palette.fill(opaque);
    // Both callers come with at most 8 bits, so at most 256 entries are written. A palette size of
    // 0 means a full palette; entries that the file leaves out stay opaque black.
    const u32 possible = 1u << header.depth;
    const u32 count = header.palette_size ? std::min(header.palette_size, possible) : possible;
    file.seek(u64{file_header_size} + header.size);
    for (u32 i = 0; i < count; ++i) {
        const auto [blue, green, red] = file.read<std::array<u8, 3>>();
        // Red goes to the lowest byte: blue 1, green 2 and red 3 give 0xFF010203.
        palette[i] = opaque | blue << 16 | green << 8 | red;
        if (header.size != old_header_size) file.take(1);
    }
    return palette;
}

/// The leftmost pixel lies in a byte's highest bits.
u32 palette_index(std::span<const u8> packed, u32 x, u32 depth) {
    // At depth 4, pixel 3 starts at bit 12, so it lies in byte 1 with a shift of 8 - 4 - 4 = 0;
    // pixel 2 has a shift of 4.
    return bits(packed[x * depth / 8], 8 - depth - x * depth % 8, depth);
}

// Stretches a masked value to 0..255, rounded. Value and mask sit at the same place, so no shift
// is needed: 16 of 31 under mask 0x7C00 gives 132. In 32 bits the product could overflow.
u8 channel(u32 pixel, u32 mask, u8 without_mask) {
    if (mask == 0) return without_mask;
    return static_cast<u8>((u64{pixel & mask} * 255 + mask / 2) / mask);
}

void unpack_masked(std::span<const u8> packed, u32 pixel_size, const Masks& masks, std::span<u8> row) {
    for (size_t x = 0; x < row.size() / 4; ++x) {
        u32 pixel = 0;
        for (u32 i = 0; i < pixel_size; ++i) pixel |= u32{packed[x * pixel_size + i]} << 8 * i;
        for (size_t c = 0; c < 4; ++c) row[4 * x + c] = channel(pixel, masks[c], c == 3 ? 0xFF : 0);
    }
}

u64 row_size(const Header& header) {
    // Rows are padded to a multiple of 4 bytes: 3 pixels of 24 bits are 72 bits, rounded up to 96,
    // which makes 12 bytes.
    return align_up(header.width * header.depth, 32) / 8;
}

void read_rows(ByteReader& file, const Header& header, Image& image) {
    const bool indexed = header.depth <= 8;
    const Palette palette = indexed ? read_palette(file, header) : Palette{};
    const Masks masks = indexed ? Masks{} : read_masks(file, header);
    // Reading the palette moves the reader, so this has to come after it.
    file.seek(header.pixels_offset);
    for (u32 y = 0; y < image.height; ++y) {
        const auto packed = file.take(row_size(header));
        if (!file.ok()) return;
        u8* row = row_of(image, y);
        if (indexed)
            for (u32 x = 0; x < image.width; ++x)
                store(row + 4 * x, palette[palette_index(packed, x, header.depth)]);
        else
            unpack_masked(packed, header.depth / 8, masks, {row, size_t{image.width} * 4});
    }
}

/// Reads pairs of a count and a value. After a count of 0 the value is a command, or the number of pixels
/// that follow one by one.
void read_runs(ByteReader& file, const Header& header, Image& image) {
    constexpr u8 end_of_row = 0, end_of_picture = 1, move = 2;
    const Palette palette = read_palette(file, header);
    // Runs may skip pixels; those show as opaque black.
    for (size_t i = 0; i < image.rgba.size(); i += 4) store(&image.rgba[i], opaque);

    u64 x = 0, y = 0;
    const auto put = [&](u32 index) {
        // Pixels past the right edge are dropped but still counted. `y` needs no check here: only
        // commands that put nothing change it, and the loop tests it before the next pair.
        if (x < image.width) store(row_of(image, y) + 4 * x, palette[index]);
        ++x;
    };
    file.seek(header.pixels_offset);
    while (y < image.height && file.ok()) {
        const u8 count = file.read<u8>(), value = file.read<u8>();
        if (count > 0) {
            // At depth 4 the two halves of the value take turns: count 3 and value 0x12 give 1, 2,
            // 1. At depth 8 the index stays 0.
            for (u32 i = 0; i < count; ++i)
                put(palette_index({&value, 1}, i % (8 / header.depth), header.depth));
        } else if (value == end_of_row) {
            x = 0, ++y;
        } else if (value == end_of_picture) {
            return;
        } else if (value == move) {
            x += file.read<u8>();
            y += file.read<u8>();
        } else {
            // Single pixels are padded to 16 bits: 3 pixels of 4 bits are 12 bits, so 2 bytes are
            // taken.
            const auto packed = file.take(align_up(value * header.depth, 16) / 8);
            for (u32 i = 0; i < value && file.ok(); ++i) put(palette_index(packed, i, header.depth));
        }
    }
}

void flip_rows(Image& image) {
    // The middle row of an odd height stays where it is.
    for (u32 y = 0; y < image.height / 2; ++y)
        std::swap_ranges(row_of(image, y), row_of(image, y + 1), row_of(image, image.height - 1 - y));
}

} // namespace

Result<Image> decode_bmp(std::span<const u8> bytes, ImageLimits limits) {
    ByteReader file(bytes);
    const Header header = read_header(file);
    if (!file.ok()) return fail("it ends too early");
    if (!is_known(header)) return fail("it is an unknown kind of BMP picture");
    TRY(check_size(header.width, std::abs(header.height), limits));

    Image image = blank_image(static_cast<u32>(header.width), static_cast<u32>(std::abs(header.height)));
    if (header.packing == Packing::runs_of_8 || header.packing == Packing::runs_of_4)
        read_runs(file, header, image);
    else
        read_rows(file, header, image);
    // Without this, a file that is cut off would pass as a partly filled picture.
    if (!file.ok()) return fail("it ends too early");
    if (header.height > 0) flip_rows(image);
    return image;
}

} // namespace base
