// The colour converter, "y2r:u", which turns the YUV of videos and cameras into RGB. The title sets it up
// command by command; the whole picture is then converted inside the start command, so it is never seen busy.
#pragma once

#include <array>
#include <optional>

#include "core/ipc/ipc.h"

namespace core {

/// In 256ths: Y, red from V, green from V, green from U, blue from U. Then, in 32nds, what is added to red,
/// green and blue. Each has 16 bits.
using Y2rCoefficients = std::array<i32, 8>;

inline constexpr std::array<Y2rCoefficients, 4> y2r_standard_coefficients{{
    {256, 358, 182, 88, 453, -5743, 4334, -7259},
    {256, 403, 119, 47, 475, -6451, 2684, -7505},
    {298, 408, 208, 100, 516, -7134, 4338, -8859},
    {298, 458, 136, 54, 540, -7940, 2460, -9249},
}};

/// Bytes in guest memory: `transfer_unit` of them, then `gap` that are passed over, and so on.
struct Y2rTransfer {
    u32 address = 0;
    u16 transfer_unit = 0, gap = 0;
};

struct Y2rParams {
    /// A number beyond either list means its last entry.
    enum class Input : u32 { planes_422, planes_420, wide_planes_422, wide_planes_420, yuyv };
    enum class Output : u32 { rgb32, rgb24, rgb5551, rgb565 };

    Input input_format = Input::planes_422;
    Output output_format = Output::rgb32;
    /// Clockwise by so many right angles. Each strip of 8 input lines is turned by itself, and the strips
    /// stay in order: a title that wants the whole picture turned puts them side by side.
    u32 rotation = 0;
    /// Tiles of 8 by 8 pixels, as textures have them, rather than lines.
    bool block_alignment = false;
    u32 input_line_width = 0, input_lines = 0;
    Y2rCoefficients coefficients = y2r_standard_coefficients[0];
    u32 standard_coefficient = 0;
    u32 alpha = 255;

    // These two are only stored and answered. No command reaches the third value, which saved states carry.
    std::array<u32, 3> dithering{};
    bool transfer_end_interrupt = false;

    Y2rTransfer sending_y, sending_u, sending_v, sending_yuyv, receiving;
    /// Holds a reference.
    std::optional<ObjectId> end_event;
};

bool y2r_service(System& system, CommandBuffer request, u32 header);

/// Converts the picture that the parameters describe. One that is empty, not made of whole tiles across, or
/// larger than the console's memory is left alone with a warning.
void y2r_convert(System& system);

} // namespace core
