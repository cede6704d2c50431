/*
 * Keeps every write to the GPU's IO block as a raw word and, for the two LCD blocks, also copies
 * the known registers into the matching entry of `gpu.screens`. Guest writes and `set_framebuffer`
 * both go through `store`, so the raw words and the mirror stay in step. The screen queries at the
 * end turn a renderer's absence or failure into an empty result.
 */
#include "gpu/screens.h"

#include "gpu/gpu.h"
#include "gpu/log.h"
#include "gpu/renderer.h"

namespace gpu {

namespace {

// Byte offsets from `first_io_offset`.
constexpr u32 top_lcd = 0x400;
constexpr u32 lcd_size = 0x100;

// Byte offsets inside an LCD's block.
enum LcdRegister : u32 {
    buffer0_left = 0x68,
    buffer0_right = 0x6C,
    format_word = 0x70,
    select_word = 0x78,
    stride_word = 0x90,
    buffer1_left = 0x94,
    buffer1_right = 0x98,
};

// An offset below the block wraps round to a huge unsigned number, so one comparison checks both
// ends: 0x403FFC gives 4095 and passes, 0x404000 gives 4096 and does not.
bool in_io_block(u32 offset) {
    return (offset - first_io_offset) / 4 < io_register_count;
}

bool in_lcd_blocks(u32 byte_offset) {
    return byte_offset - top_lcd < 2 * lcd_size;
}

void io_register_side_effect(Gpu& gpu, u32 byte_offset, u32 value) {
    if (!in_lcd_blocks(byte_offset)) return;
    // Byte offset 0x568 gives screen 1 and register 0x68, the bottom screen's `buffer0_left`.
    ScreenFramebuffer& screen = gpu.screens[(byte_offset - top_lcd) / lcd_size];
    switch (byte_offset % lcd_size) {
    case buffer0_left: screen.buffer0_left = value; break;
    case buffer0_right: screen.buffer0_right = value; break;
    case buffer1_left: screen.buffer1_left = value; break;
    case buffer1_right: screen.buffer1_right = value; break;
    case stride_word: screen.stride = value; break;
    case format_word: screen.format = value; break;
    // Only bit 0 reaches the mirror; the raw word keeps all bits.
    case select_word: screen.select = value & 1; break;
    }
}

void store(Gpu& gpu, u32 byte_offset, u32 value) {
    gpu.io_registers[byte_offset / 4] = value;
    // The division above drops the low two bits as well, so an unaligned write reaches the same
    // register in both places.
    io_register_side_effect(gpu, byte_offset & ~3u, value);
}

std::optional<RendererImage> ask_renderer(Gpu& gpu, const ScreenLocation& location, bool inbetween) {
    if (!gpu.renderer) return std::nullopt;
    const auto image = gpu.renderer->screen(location, inbetween);
    if (image) return *image;
    gpu_log.error("the GPU could not show {}, {}", inbetween ? "a picture in between" : "a screen",
                  image.error());
    return std::nullopt;
}

} // namespace

u32 read_io_register(const Gpu& gpu, u32 offset) {
    return in_io_block(offset) ? gpu.io_registers[(offset - first_io_offset) / 4] : 0;
}

void write_io_register(Gpu& gpu, u32 offset, u32 value) {
    if (!in_io_block(offset)) return;
    const u32 byte_offset = offset - first_io_offset;
    if (in_lcd_blocks(byte_offset)) gpu_log.trace("GPU reg 0x1EF00{:03X} = 0x{:08X}", byte_offset, value);
    store(gpu, byte_offset, value);
}

void set_framebuffer(Gpu& gpu, u32 screen, u32 active, u32 left, u32 right, u32 stride, u32 format) {
    if (screen >= gpu.screens.size()) return;
    const u32 block = top_lcd + screen * lcd_size;
    // Each screen has one stride and one format for both buffers, so the writes below affect the
    // other buffer too.
    store(gpu, block + (active == 0 ? buffer0_left : buffer1_left), left);
    store(gpu, block + (active == 0 ? buffer0_right : buffer1_right), right);
    store(gpu, block + stride_word, stride);
    store(gpu, block + format_word, format);
    store(gpu, block + select_word, active);
}

std::optional<RendererImage> hardware_screen(Gpu& gpu, const ScreenLocation& location) {
    return ask_renderer(gpu, location, false);
}

std::optional<RendererImage> hardware_inbetween_screen(Gpu& gpu, const ScreenLocation& location) {
    return ask_renderer(gpu, location, true);
}

} // namespace gpu
