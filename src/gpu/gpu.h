// The whole state of the console's GPU. The `System` holds one; everything here is touched on the emulation
// thread only, and workers see it only while that thread waits for them.
//
// Each folder uses only those after it (but `shader/glsl` also uses `vertex/output_map.h`), and only the
// first three know this record:
//
//   command/        runs command lists: register writes, uploads, jumps
//   transfer/       fills and copies guest memory
//   draw/           takes one draw from its kick to a hardware renderer, or through the folders below
//   interpolation/  finds where a draw stands half-way between two of the title's pictures
//   raster/         turns triangles into pixels
//   fragment/       what the registers say becomes of a fragment: textures, lights, combiners, blending
//   pack/           replaces textures by a texture pack's pictures, and dumps them to make one
//   triangles/      groups shaded vertices, clips and culls them, and maps them to the window
//   vertex/         fetches vertices and has them shaded
//   shader/         runs vertex and geometry programs
//   formats/        how pixels, texels and floats are stored
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "gpu/fragment/combiners.h"
#include "gpu/fragment/lighting_config.h"
#include "gpu/fragment/lookup_tables.h"
#include "gpu/fragment/texture_cache.h"
#include "gpu/memory_view.h"
#include "gpu/observer.h"
#include "gpu/registers.h"
#include "gpu/screens.h"
#include "gpu/shader/unit.h"
#include "gpu/vertex/output_map.h"

namespace gpu {

class DrawQueue;
class PreparedDraws;
class Renderer;
struct FrameInterpolator;
struct VertexWorkspace;

/// A command list in guest memory.
struct CommandBufferJump {
    u32 address = 0; ///< physical
    u32 size = 0;
};

/// Statistics only: nothing that a title can see depends on them.
struct GpuCounters {
    u64 command_lists = 0;
    u64 draws = 0;
    u64 fills = 0;
    u64 transfers = 0; ///< texture copies and display transfers
    u64 vertices = 0;
};

/// What drawing keeps from one draw to the next. All of it can be made again from registers and guest memory,
/// so none of it is saved.
struct RasterState {
    CombinerCache combiner_cache;
    LightingCache lighting_cache;
    OutputMapCache output_map_cache;
    TextureCache texture_cache;
    std::vector<u32> index_scratch;
    std::set<std::string> reported_failures; ///< those of the renderer, each of which is logged once
};

struct Gpu {
    Gpu();
    ~Gpu();

    // What the console's own GPU holds.
    std::array<u32, io_register_count> io_registers{};
    Registers registers{};
    ShaderUnit vertex_unit;
    ShaderUnit geometry_unit;

    /// The value of each attribute that no buffer holds.
    InputRecord default_attributes;
    std::array<u32, 3> fixed_attribute_words{};
    u32 fixed_attribute_word_index = 0;

    /// Vertices that a list sends attribute by attribute: the one that is not complete yet, and those that
    /// wait to be drawn.
    InputRecord immediate_vertex{};
    u32 immediate_attribute = 0;
    std::vector<InputRecord> immediate_vertices;

    std::optional<CommandBufferJump> pending_jump;
    std::array<ScreenFramebuffer, 2> screens; ///< top, bottom
    GpuCounters counters;
    LightingLuts lighting_luts;
    ProctexLuts proctex_luts;
    FogLut fog_lut;

    // What only the emulation needs.
    std::unique_ptr<Renderer> renderer;                ///< null: everything is drawn in software
    std::unique_ptr<RenderObserver> observer;          ///< never null
    std::unique_ptr<VertexWorkspace> vertex_workspace; ///< never null
    std::vector<u32> command_words;                    ///< the list being run
    DrawQueue* draw_queue = nullptr;                   ///< the running list's, or null
    RasterState raster;                                ///< what drawing has decoded
    std::chrono::nanoseconds gpu_time{};               ///< spent on command lists

    /// Null unless frames are interpolated, which takes a renderer.
    std::unique_ptr<FrameInterpolator> frame_interpolator;

    /// A second `Gpu`, which runs each list before this one does. It draws nothing, but has the list's
    /// vertices shaded ahead.
    std::unique_ptr<Gpu> shadow;
    bool is_shadow = false;
    PreparedDraws* prepared_draws = nullptr; ///< both `Gpu`s have the running list's, or null

    /// Tells the tables of this `Gpu` from those of an earlier one, which may have counted as many changes.
    u64 instance_id;
};

/// Call before anything but the renderer reads or partly overwrites guest memory, so that what the renderer
/// drew there has arrived. Does nothing without a renderer.
void write_back_region(Gpu&, GpuMemoryView&, u32 address, u64 size);

/// Starts interpolation afresh or stops it, and says whether it is on now: it needs a renderer whose images
/// the presenter takes as they are.
bool set_frame_interpolation(Gpu&, bool wanted);

} // namespace gpu
