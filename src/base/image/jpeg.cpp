// libjpeg reports an error by a jump back to `survives`. What it jumps across must own nothing.
#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>
// jerror.h needs what jpeglib.h defines.
#include <jerror.h>

#include "base/image/codecs.h"

namespace base {
namespace {

/// A scan of a progressive picture may be a few bytes in the file, but to decode it goes over the whole
/// picture. Without a limit a small file could take hours.
constexpr int max_scans = 256;

struct Decoder {
    jpeg_decompress_struct jpeg{};
    jpeg_error_mgr handlers{};
    jpeg_progress_mgr progress{};
    std::jmp_buf way_back;
    Error error;

    ~Decoder() { jpeg_destroy_decompress(&jpeg); }
};

Decoder& decoder_of(j_common_ptr jpeg) {
    return *static_cast<Decoder*>(jpeg->client_data);
}

[[noreturn]] void give_up(Decoder& decoder, const char* message) {
    decoder.error.message = message;
    std::longjmp(decoder.way_back, 1);
}

[[noreturn]] void on_error(j_common_ptr jpeg) {
    char message[JMSG_LENGTH_MAX];
    jpeg->err->format_message(jpeg, message);
    give_up(decoder_of(jpeg), message);
}

/// Cameras' frames raise harmless warnings all the time. Only a missing end would show, as a grey rest.
void on_warning(j_common_ptr jpeg, int) {
    if (jpeg->err->msg_code == JWRN_JPEG_EOF) on_error(jpeg);
}

void on_progress(j_common_ptr jpeg) {
    Decoder& decoder = decoder_of(jpeg);
    if (decoder.jpeg.input_scan_number > max_scans) give_up(decoder, "it has too many scans");
}

[[gnu::noinline]] bool survives(Decoder& decoder, auto calls) {
    if (setjmp(decoder.way_back)) return false;
    calls();
    return true;
}

/// Files hold the four inks inverted: 255 is no ink.
void inks_to_rgba(Image& image) {
    for (size_t i = 0; i < image.rgba.size(); i += 4) {
        u8* pixel = &image.rgba[i];
        for (size_t c = 0; c < 3; ++c) pixel[c] = static_cast<u8>((pixel[c] * pixel[3] + 127) / 255);
        pixel[3] = 0xFF;
    }
}

} // namespace

Result<Image> decode_jpeg(std::span<const u8> bytes, ImageLimits limits) {
    Decoder decoder;
    jpeg_decompress_struct& jpeg = decoder.jpeg;
    jpeg.client_data = &decoder;
    jpeg.err = jpeg_std_error(&decoder.handlers);
    decoder.handlers.error_exit = on_error;
    decoder.handlers.emit_message = on_warning;
    decoder.progress.progress_monitor = on_progress;

    const bool has_header = survives(decoder, [&] {
        jpeg_create_decompress(&jpeg);
        jpeg.progress = &decoder.progress;
        jpeg_mem_src(&jpeg, bytes.data(), bytes.size());
        jpeg_read_header(&jpeg, TRUE);
    });
    if (!has_header) return decoder.error;
    TRY(check_size(jpeg.image_width, jpeg.image_height, limits));

    const bool inks = jpeg.out_color_space == JCS_CMYK;
    if (!inks) jpeg.out_color_space = JCS_EXT_RGBA;
    Image image = blank_image(jpeg.image_width, jpeg.image_height);
    // The library supplies the standard Huffman tables where a frame has none.
    const bool has_pixels = survives(decoder, [&] {
        jpeg_start_decompress(&jpeg);
        while (jpeg.output_scanline < image.height) {
            u8* row = row_of(image, jpeg.output_scanline);
            jpeg_read_scanlines(&jpeg, &row, 1);
        }
    });
    if (!has_pixels) return decoder.error;
    if (inks) inks_to_rgba(image);
    return image;
}

} // namespace base
