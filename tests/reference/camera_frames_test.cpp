// A camera's frames in each of the six encodings, made by ffmpeg, against the RGB that ffmpeg makes of them.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "base/process.h"
#include "frontend/devices/camera_formats.h"
#include "support/sandbox.h"

using enum platform::FrameEncoding;

namespace {

constexpr u32 width = 160, height = 120;

// Runs ffmpeg in the folder, so that "frame" can be a plain relative name, and returns the raw
// bytes that the final "-" sends to standard output. The scaling flags choose the nearest chroma
// sample and accurate rounding, which gives the conversion under test a fixed reference. A failed
// run ends the test with ffmpeg's own errors.
std::string ffmpeg(const TempFolder& folder, std::string_view arguments) {
    const auto run = base::run_process(
        {.program = "sh",
         .args = {"-c", fmt::format("ffmpeg -v error {} -sws_flags neighbor+accurate_rnd+full_chroma_int -",
                                    arguments)},
         .working_dir = folder.path});
    REQUIRE(run);
    REQUIRE_MESSAGE(run->succeeded(), run->errors);
    return run->output;
}

/// Most cameras leave these tables out.
std::string without_huffman_tables(std::string jpeg) {
    // FF C4 begins a segment of Huffman tables. The big-endian length after it counts its own two
    // bytes but not the marker, so a length of 418 removes 420 bytes. Only the first such segment
    // is cut out.
    const size_t at = jpeg.find("\xFF\xC4");
    return jpeg.erase(at, 2 + base::ByteReader(base::bytes_of(jpeg)).big_endian_at<u16>(at + 2));
}

} // namespace

TEST_CASE("a camera's frames become the RGB that ffmpeg makes of them") {
    struct Case {
        platform::FrameEncoding encoding;
        const char* pixel_format;
        // The largest difference allowed in one colour value. The RGB orders and gray only move
        // bytes and must match exactly, while YUV is calculated and may round differently.
        int tolerance;
    };
    const TempFolder folder;
    for (const auto [encoding, pixel_format, tolerance] : {Case{yuyv, "yuyv422", 1},
                                                           {nv12, "nv12", 1},
                                                           {rgb, "rgb24", 0},
                                                           {bgr, "bgr24", 0},
                                                           {gray, "gray", 0},
                                                           {mjpeg, "yuvj444p", 3}}) {
        INFO(std::string(pixel_format));
        const bool is_jpeg = encoding == mjpeg;
        // Default Huffman tables are essential here: a decoder can supply the standard ones when
        // they are missing, but not tables optimised for this picture.
        std::string frame = ffmpeg(
            folder, fmt::format("-f lavfi -i mandelbrot=s={}x{} -frames 1 -pix_fmt {} -f {}", width, height,
                                pixel_format, is_jpeg ? "mjpeg -huffman default" : "rawvideo"));
        REQUIRE(base::write_file(folder / "frame", frame));
        const std::string input =
            is_jpeg ? "mjpeg" : fmt::format("rawvideo -pix_fmt {} -s {}x{}", pixel_format, width, height);
        const std::string expected =
            ffmpeg(folder, fmt::format("-f {} -i frame -pix_fmt rgb24 -f rawvideo", input));

        // The tables are cut only after the file was written, so ffmpeg decodes the complete
        // picture and only frame_to_rgb has to do without them.
        if (is_jpeg) frame = without_huffman_tables(frame);
        const auto converted = frontend::frame_to_rgb({width, height, encoding}, base::bytes_of(frame));
        REQUIRE(converted);
        CHECK(std::tuple(converted->width, converted->height, converted->fill) ==
              std::tuple(width, height, true));
        REQUIRE(converted->pixels.size() == expected.size());
        int worst = 0;
        // The cast keeps a byte such as 0xFF at 255. As a signed char it would be -1 and spoil the
        // difference.
        for (size_t i = 0; i < expected.size(); ++i)
            worst = std::max(worst, std::abs(converted->pixels[i] - static_cast<u8>(expected[i])));
        CHECK(worst <= tolerance);
    }
}
