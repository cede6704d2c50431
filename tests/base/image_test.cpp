/*
 * Holds the picture decoders, the PNG writer and the scaler against sample files whose raw RGBA
 * pixels lie beside them. The decoding tests walk through the same list of names, load each file
 * as bytes and turn the outcome into a text, so that a failed check shows the reason. The later
 * tests build images from raw pixels and send them through writing, reading and scaling.
 */
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "base/image/image.h"
#include "base/paths.h"
#include "support/sandbox.h"

using namespace base;

namespace {

/// What tests/fixtures/pictures.py wrote: every picture is 21 x 13.
std::vector<u8> sample(const std::string& name) {
    return *read_file(*program_dir() / "pictures" / name);
}

std::vector<std::string> sample_names() {
    std::vector<std::string> names;
    const auto paths = list_folder(*program_dir() / "pictures");
    for (const auto& path : *paths)
        if (path.extension() != ".rgba") names.push_back(path_to_text(path.filename()));
    // An incomplete folder must stop the test here, since the loops over these names would pass
    // without checking much.
    REQUIRE(names.size() == 34);
    return names;
}

int largest_difference(std::span<const u8> a, std::span<const u8> b) {
    REQUIRE(a.size() == b.size());
    int largest = 0;
    // The bytes become int before the subtraction, so 3 - 5 is -2 and does not wrap.
    for (size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

std::string refusal(const Result<Image>& image) {
    return image ? "accepted" : image.error().message;
}

} // namespace

TEST_CASE("pictures of every kind decode as Pillow reads them") {
    for (const std::string& name : sample_names()) {
        CAPTURE(name);
        const auto image = decode_image(sample(name));
        REQUIRE(refusal(image) == "accepted");
        CHECK(image->width == 21);
        // Pillow rounds down where it widens five or six bits to eight.
        CHECK(largest_difference(image->rgba, sample(name + ".rgba")) <= (name.starts_with('5') ? 1 : 0));
    }
}

TEST_CASE("a picture beyond the limits is refused with its size") {
    for (const std::string& name : sample_names()) {
        CAPTURE(name);
        // The limits are the longest side and the number of pixels. 21 x 13 is 273, so these just
        // suffice, and each of the next two lines takes one away from one limit.
        CHECK(refusal(decode_image(sample(name), {21, 273})) == "accepted");
        CHECK(refusal(decode_image(sample(name), {20, 273})) == "it is 21x13");
        CHECK(refusal(decode_image(sample(name), {21, 272})) == "it is 21x13");
    }
    auto png = sample("RGB.png");
    // In a PNG the width follows 8 bytes of signature, 4 of length and 4 of chunk type, hence byte
    // 16. Zero is the same in either byte order.
    store(&png[16], u32{0});
    CHECK(refusal(decode_png(png)) == "it is 0x13");
    CHECK(refusal(decode_png(sample("RGB.jpg"))) == "it is no PNG picture");
}

TEST_CASE("a picture that is cut short is refused, and a damaged one does no harm") {
    for (const std::string& name : sample_names()) {
        CAPTURE(name);
        const auto whole = sample(name);
        for (const size_t size : {size_t{0}, size_t{5}, size_t{20}, whole.size() / 2})
            CHECK_FALSE(decode_image(std::vector(whole.begin(), whole.begin() + size)).ok());

        // The first 80 bytes, where headers lie, are damaged one by one, and after them every
        // 37th. The mask has at least one bit set, so the byte does change: at 1 it is 2 | 64 =
        // 66.
        for (size_t at = 0; at < whole.size(); at += at < 80 ? 1 : 37) {
            auto damaged = whole;
            damaged[at] ^= static_cast<u8>(1 << at % 8 | at % 3 << 6);
            const auto image = decode_image(damaged, {.max_side = 256});
            // Damage may go unnoticed, for instance in a pixel, so an accepted picture is fine as
            // long as its buffer fits its size.
            if (image) REQUIRE(image->rgba.size() == image->width * image->height * 4);
        }
    }
}

TEST_CASE("a written PNG holds every pixel") {
    const TempFolder folder;
    const Image image{21, 13, sample("RGBA.png.rgba")};
    REQUIRE(write_png(folder / "é.png", image.rgba, 21, 13).ok());
    CHECK(*read_image(folder / "é.png") == image);
    // 14 rows need 1,176 bytes, but 13 rows gave only 1,092.
    CHECK_FALSE(encode_png(image.rgba, 21, 14).ok());
    CHECK_FALSE(encode_png({}, 0, 0).ok());
    CHECK_FALSE(read_image(folder / "missing.png").ok());
    CHECK(rgb_pixels({2, 1, {1, 2, 3, 4, 5, 6, 7, 8}}) == std::vector<u8>{1, 2, 3, 5, 6, 7});
}

TEST_CASE("scaling agrees with Pillow's triangle filter, and shrinking keeps the proportions") {
    const Image image{21, 13, sample("RGBA.png.rgba")};
    for (const auto& [width, height] : {std::pair{8, 5}, {1, 1}, {40, 13}})
        CHECK(largest_difference(scale_image(image, width, height).rgba,
                                 sample(fmt::format("scaled_{}x{}.rgba", width, height))) <= 1);

    const auto shrunk = [](u32 width, u32 height, u32 max_side) {
        const Image small = shrink_to_fit({width, height, std::vector<u8>(width * height * 4)}, max_side);
        return fmt::format("{}x{}", small.width, small.height);
    };
    CHECK(shrunk(400, 100, 256) == "256x64");
    // 103 * 256 / 400 is 65.92, so the shorter side is rounded and not cut off. Below, 1 * 256 /
    // 4000 would round to 0, but a side stays at least 1, and a picture that already fits is not
    // enlarged.
    CHECK(shrunk(103, 400, 256) == "66x256");
    CHECK(shrunk(4000, 1, 256) == "256x1");
    CHECK(shrunk(100, 10, 256) == "100x10");
}
