// What it costs to convert a video's picture of 400 by 240 pixels, and to take a photograph, against copying
// the bytes that come out.
#include <random>

#include <fmt/format.h>

#include "../timing.h"
#include "core/services/camera/picture.h"
#include "support/bare_console.h"

using namespace core;

namespace {

constexpr u32 width = 400, height = 240;
constexpr u32 heap = 0x14000000, heap_size = 0x400000, output = heap + heap_size / 2;

std::vector<u8> noise(size_t size) {
    std::vector<u8> bytes(size);
    std::ranges::generate(bytes, [random = std::mt19937()]() mutable { return static_cast<u8>(random()); });
    return bytes;
}

template <class Work>
void report(BareConsole& console, std::string_view what, size_t output_size, Work work) {
    const std::vector<u8> bytes = noise(output_size);
    const f64 copying = microseconds_of([&] { console.write_bytes(output, bytes); });
    const f64 working = microseconds_of(work);
    fmt::print("{:<46}{:6.2f} ms, {:5.1f} times a copy\n", what, working / 1000, working / copying);
}

void convert(BareConsole& console, std::string_view what, Y2rParams params, u32 pixel_size) {
    params.input_line_width = width;
    params.input_lines = height;
    params.sending_y = {heap, width};
    params.sending_u = {heap + 0x40000, width / 2};
    params.sending_v = {heap + 0x80000, width / 2};
    params.sending_yuyv = {heap, 2 * width};
    // The picture goes into the corner of a texture that is 512 pixels wide.
    const u32 lines = params.block_alignment ? 8 : 1;
    params.receiving = {output, static_cast<u16>(width * lines * pixel_size),
                        static_cast<u16>((512 - width) * lines * pixel_size)};
    console.system.y2r = params;
    report(console, what, width * height * pixel_size, [&] { y2r_convert(console.system); });
}

} // namespace

int main() {
    BareConsole console;
    console.memory.map_physical(heap, memory::fcram_base, heap_size, memory::permission::read_write,
                                memory::MemoryState::Continuous);
    console.write_bytes(heap, noise(heap_size / 2));

    using enum Y2rParams::Input;
    using enum Y2rParams::Output;
    convert(console, "4:2:0 planes to RGB32, in tiles", {planes_420, rgb32, 0, true}, 4);
    convert(console, "4:2:0 planes to RGB24, in tiles", {planes_420, rgb24, 0, true}, 3);
    convert(console, "4:2:2 planes of 16 bits to 5-5-5-1, in lines", {wide_planes_422, rgb5551}, 2);
    convert(console, "YUYV to 5-6-5, in lines", {yuyv, rgb565}, 2);

    const CameraFrame frame{noise(640 * 480 * 3), 640, 480, true};
    for (const CameraContext context : {CameraContext{width, height}, {640, 480}}) {
        report(console, fmt::format("a photograph of {} by {}, on all cores", context.width, context.height),
               2 * context.width * context.height, [&] { take_picture(&frame, context, {}, heap_size); });
    }
}
