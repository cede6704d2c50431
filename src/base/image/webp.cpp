/*
 * Decodes the first frame of a WebP file, checking the size in its header before the decoder
 * allocates a canvas.
 */
#include <memory>

#include <webp/decode.h>
#include <webp/demux.h>

#include "base/image/codecs.h"

namespace base {

// A still picture is read as an animation of one frame.
Result<Image> decode_webp(std::span<const u8> bytes, ImageLimits limits) {
    int width = 0, height = 0;
    if (!WebPGetInfo(bytes.data(), bytes.size(), &width, &height)) return fail("it is no WebP picture");
    TRY(check_size(width, height, limits));

    const WebPData data{bytes.data(), bytes.size()};
    // Without options the decoder gives RGBA that is not premultiplied, as `Image` wants it.
    const std::unique_ptr<WebPAnimDecoder, void (*)(WebPAnimDecoder*)> decoder(
        WebPAnimDecoderNew(&data, nullptr), WebPAnimDecoderDelete);
    WebPAnimInfo canvas{};
    u8* rgba = nullptr;
    int time = 0;
    if (!decoder || !WebPAnimDecoderGetInfo(decoder.get(), &canvas) ||
        !WebPAnimDecoderGetNext(decoder.get(), &rgba, &time))
        return fail("it is damaged");
    const size_t size = size_t{canvas.canvas_width} * canvas.canvas_height * 4;
    // The pixels belong to the decoder, so they are copied before it is deleted.
    return Image{canvas.canvas_width, canvas.canvas_height, {rgba, rgba + size}};
}

} // namespace base
