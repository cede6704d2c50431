// libpng reports an error by a jump back to `survives`. What it jumps across must own nothing.
#include <csetjmp>

#include <png.h>

#include "base/bytes.h"
#include "base/image/codecs.h"

namespace base {
namespace {

// libpng must not get control back from here. The message goes into the `Error` registered when
// the struct was created, and the jump makes `survives` return false.
[[noreturn]] void on_error(png_structp png, const char* message) {
    static_cast<Error*>(png_get_error_ptr(png))->message = message;
    png_longjmp(png, 1);
}

// Given a null pointer instead, libpng would print its warnings.
void on_warning(png_structp, const char*) {}

// The calls run inside this function because a jump may only go back to a frame that is still
// active. Being a separate function, it also keeps `setjmp` out of the callers, whose variables
// therefore keep what the calls wrote to them.
[[gnu::noinline]] bool survives(png_structp png, auto calls) {
    if (setjmp(png_jmpbuf(png))) return false;
    calls();
    return true;
}

// libpng keeps the address of `error`, so a decoder has to stay where it was made. Members are set
// up in this order: `info` needs `png`.
struct Decoder {
    Error error;
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, &error, on_error, on_warning);
    png_infop info = png_create_info_struct(png);

    ~Decoder() { png_destroy_read_struct(&png, &info, nullptr); }
};

struct Encoder {
    Error error;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, &error, on_error, on_warning);
    png_infop info = png_create_info_struct(png);

    ~Encoder() { png_destroy_write_struct(&png, &info); }
};

void take_bytes(png_structp png, u8* to, size_t size) {
    auto& input = *static_cast<ByteReader*>(png_get_io_ptr(png));
    std::ranges::copy(input.take(size), to);
    // Jumps away, so libpng never goes on with a buffer that was not filled.
    if (!input.ok()) png_error(png, "it ends too early");
}

void put_bytes(png_structp png, u8* from, size_t size) {
    auto& output = *static_cast<std::vector<u8>*>(png_get_io_ptr(png));
    output.insert(output.end(), from, from + size);
}

/// Gives the number of passes over the rows.
int ask_for_rgba8(png_structp png, png_infop info) {
    // Turns any colour type into four bytes a pixel, which is what `row_of` steps by: palettes,
    // few-bit greys and transparent colours are expanded, and 16-bit samples keep their high byte.
    png_set_expand(png);
    png_set_strip_16(png);
    png_set_gray_to_rgb(png);
    // Adds alpha only to pictures that still have none.
    png_set_add_alpha(png, 0xFF, PNG_FILLER_AFTER);
    // An interlaced picture takes 7 passes, any other 1.
    const int passes = png_set_interlace_handling(png);
    // Has to follow the requests above, since it fixes the row format from them.
    png_read_update_info(png, info);
    return passes;
}

} // namespace

Result<Image> decode_png(std::span<const u8> bytes, ImageLimits limits) {
    // The size is read here, since libpng refuses some sizes without naming them.
    ByteReader input(bytes);
    // The signature takes 8 bytes and the length of the first chunk 4, so its name is at 12, the
    // width at 16 and the height at 20. libpng reads the signature again, so `input` must still
    // stand at the start.
    if (text_of(input.bytes_at(0, 4)) != "\x89PNG" || text_of(input.bytes_at(12, 4)) != "IHDR")
        return fail("it is no PNG picture");
    const u32 width = input.big_endian_at<u32>(16), height = input.big_endian_at<u32>(20);
    if (!input.ok()) return fail("it ends too early");
    TRY(check_size(width, height, limits));

    Decoder decoder;
    // Without a `png` there is no `info` either, so this covers both.
    if (!decoder.info) return fail("out of memory");
    int passes = 0;
    const bool has_header = survives(decoder.png, [&] {
        png_set_read_fn(decoder.png, &input, take_bytes);
        png_set_user_limits(decoder.png, width, height);
        // Texts and colour profiles are skipped instead of unpacked: nothing here uses them.
        png_set_keep_unknown_chunks(decoder.png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
        png_read_info(decoder.png, decoder.info);
        passes = ask_for_rgba8(decoder.png, decoder.info);
    });
    if (!has_header) return decoder.error;

    // Allocated outside the calls, since a jump would skip its destructor.
    Image image = blank_image(width, height);
    const bool has_pixels = survives(decoder.png, [&] {
        // Each pass adds pixels to the same rows, so they must be kept between passes.
        for (int pass = 0; pass < passes; ++pass)
            for (u32 y = 0; y < height; ++y) png_read_row(decoder.png, row_of(image, y), nullptr);
    });
    if (!has_pixels) return decoder.error;
    return image;
}

Result<std::vector<u8>> encode_png(std::span<const u8> rgba, u32 width, u32 height) {
    // An empty span with a side of 0 gets past this, but `png_set_IHDR` refuses it through
    // `on_error`.
    if (rgba.size() / 4 != u64{width} * height)
        return fail("{} bytes are no picture of {}x{}", rgba.size(), width, height);
    Encoder encoder;
    if (!encoder.info) return fail("out of memory");
    std::vector<u8> output;
    const bool written = survives(encoder.png, [&] {
        // The empty flush is needed: for a null one libpng would treat `output` as a C file.
        png_set_write_fn(encoder.png, &output, put_bytes, [](png_structp) {});
        png_set_IHDR(encoder.png, encoder.info, width, height, 8, PNG_COLOR_TYPE_RGBA, PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        png_write_info(encoder.png, encoder.info);
        for (size_t y = 0; y < height; ++y) png_write_row(encoder.png, &rgba[y * width * 4]);
        png_write_end(encoder.png, nullptr);
    });
    if (!written) return encoder.error;
    return output;
}

} // namespace base
