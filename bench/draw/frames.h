// Frames that each make one kind of demand on drawing.
#pragma once

#include <span>
#include <string_view>

#include "support/raster_scene.h"

struct Frame {
    std::string_view name;
    /// Gives the size of the command list, which it stores.
    u32 (*store)(RasterScene&);
};

/// Each of the small draws has a matrix and vertices of its own; every fourth changes the texture and the
/// combiners, and a quarter of them are lit.
inline constexpr u32 small_draw_count = 2000;
extern const Frame small_draws;

/// For a buffer of 240x400 pixels.
std::span<const Frame> all_frames();
