// A picture file or a camera's frame: decoded, scaled, and shown to the console's camera.
// Watches: base/image/*.cpp frontend/devices/camera_formats.cpp core/services/camera/picture.cpp
#include <zlib.h>

#include "base/files.h"
#include "base/image/image.h"
#include "base/paths.h"
#include "core/services/camera/picture.h"
#include "frontend/devices/camera_formats.h"
#include "fuzz/target.h"

namespace {

/// Larger pictures only take longer.
constexpr base::ImageLimits limits{.max_side = 4096, .max_pixels = 1 << 16};

/// Without this, a changed PNG would be refused at its first checksum.
std::vector<u8> with_right_checksums(Input input) {
    constexpr size_t signature_size = 8, kind_size = 4;
    std::vector<u8> bytes(input.begin(), input.end());
    // Other formats pass through unchanged.
    if (!base::text_of(input).starts_with("\x89PNG")) return bytes;
    base::ByteReader reader(input);
    // The loop has no condition of its own; it ends when the reader runs out of bytes.
    for (reader.take(signature_size);;) {
        // The length comes first and counts only the data, but the checksum covers the kind as
        // well. A length of 13 therefore takes 17 bytes, and the next 4 are the checksum.
        const Input chunk = reader.take(kind_size + reader.read_big_endian<u32>());
        const u64 checksum_at = reader.position();
        reader.read<u32>();
        // Has to come before the store, because a chunk that is cut short may not have 4 bytes
        // left for a checksum.
        if (!reader.ok()) return bytes;
        // Swapped because PNG keeps its numbers big-endian. The sum is computed over the input and
        // stored in the copy.
        base::store(&bytes[checksum_at], base::byte_swap<u32>(crc32_z(0, chunk.data(), chunk.size())));
    }
}

// An empty picture is not whole, even if its width or height is 0 and the sizes agree. The product
// is made in 64 bits so that it can't wrap.
bool is_whole(const base::Image& image) {
    return !image.rgba.empty() && image.rgba.size() == u64{image.width} * image.height * 4;
}

void show_to_camera(const core::CameraFrame& frame) {
    promised(frame.pixels.size() == u64{frame.width} * frame.height * 3, "a frame has all its pixels");
    core::take_picture(&frame, {.width = 16, .height = 12}, {}, UINT64_MAX);
}

void read_as_file(Input input) {
    const auto image = base::decode_image(with_right_checksums(input), limits);
    if (!succeeded(image)) return;
    promised(is_whole(*image) && u64{image->width} * image->height <= limits.max_pixels,
             "a picture is whole and within the limits");
    promised(is_whole(shrink_to_fit(*image, 8)) && is_whole(scale_image(*image, 9, 7)),
             "a scaled picture is whole");
    // The input's last byte is used twice: as part of the file, and through its lowest bit as the
    // frame's fourth field.
    show_to_camera({rgb_pixels(*image), image->width, image->height, bit(input.back(), 0)});
}

/// The last three bytes say what the camera claims to deliver.
void read_as_camera_frame(Input input) {
    // Counts on gray being the last encoding; one added after it would not be reached.
    constexpr u8 encodings = static_cast<u8>(platform::FrameEncoding::gray) + 1;
    if (input.size() < 3) return;
    // Width and height get one byte each, so neither is over 255. The claim also stays part of the
    // frame's data, since the whole input is passed on.
    const Input claim = input.last(3);
    const auto encoding = static_cast<platform::FrameEncoding>(claim[2] % encodings);
    if (encoding == platform::FrameEncoding::mjpeg) return;
    if (const auto frame = frontend::frame_to_rgb({claim[0], claim[1], encoding}, input))
        show_to_camera(*frame);
}

struct Pictures : FuzzTarget {
    Seeds seeds() override {
        Seeds seeds;
        // A folder that can't be listed gives no seeds instead of an error.
        for (const auto& file : base::list_folder(*base::program_dir() / "pictures").value_or({}))
            if (file.extension() != ".rgba") seeds.push_back(*base::read_file(file));
        return seeds;
    }

    void feed(Input input) override {
        read_as_file(input);
        read_as_camera_frame(input);
    }
};

const Listed<Pictures> listed("pictures");

} // namespace
