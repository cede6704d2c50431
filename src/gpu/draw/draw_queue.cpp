#include "gpu/draw/draw_queue.h"

#include <algorithm>
#include <utility>

#include "base/work_pool.h"
#include "gpu/draw/draw_software.h"
#include "gpu/gpu.h"
#include "gpu/triangles/assemble.h"

namespace gpu {

namespace {

// Reaching any of these finishes the draws, which bounds the memory that a list can tie up.
constexpr size_t max_draws = 256;
constexpr u64 max_elements = 1 << 16;
constexpr u64 max_texels = 1 << 26;

/// For fewer elements it is not worth waking the work pool.
constexpr u64 smallest_parallel_element_count = 512;

GuestRange bytes_of(const TiledBuffer& buffer) {
    return {buffer.address, strips_of_rows(buffer, {0, buffer.height}).length};
}

bool overlap(GuestRange a, GuestRange b) {
    return a.address < b.address + b.size && b.address < a.address + a.size;
}

const auto* current_copy(auto& copies, const auto& tables) {
    if (copies.empty() || copies.back().changes != tables.changes) copies.push_back(tables);
    return &copies.back();
}

} // namespace

struct DrawQueue::UnreadVertices {
    Registers registers;
    Viewport viewport;
    ShaderState unit;
    LocatedVertices vertices;

    UnreadVertices(const Registers& draw_registers, LocatedInputs inputs, const Viewport& draw_viewport)
        : registers(draw_registers), viewport(draw_viewport), unit(inputs.vertex_unit),
          vertices(std::move(inputs.vertices)) {}

    AssembledTriangles assemble() const {
        const auto shaded = shade_located_vertices(registers, unit, vertices);
        return assemble_triangles(registers, shaded, vertices.positions, viewport);
    }
};

/// `state` points to other members, so a waiting draw never moves.
struct DrawQueue::WaitingDraw {
    FragmentState state;
    CombinerConfig combiners;
    std::optional<LightingConfig> lighting;
    std::optional<UnreadVertices> unread; ///< none when the triangles came ready
    AssembledTriangles triangles;
    std::optional<RasterDraw> raster;

    explicit WaitingDraw(const FragmentState& original) : state(original), combiners(*original.combiners) {
        state.combiners = &combiners;
        if (original.lighting) state.lighting = &lighting.emplace(*original.lighting);
    }

    /// This writes nothing to guest memory, so every draw finds its vertices as they were when it was added.
    void begin(GpuMemoryView& view) {
        if (unread) triangles = unread->assemble();
        if (auto begun = begin_software_draw(view, triangles, state)) raster.emplace(std::move(*begun));
    }
};

DrawQueue::DrawQueue(Gpu& owner, GpuMemoryView& memory_view) : gpu(owner), view(memory_view) {
    gpu.draw_queue = this;
    view.before_read = [this](GuestRange range) { before_read(range); };
}

DrawQueue::~DrawQueue() {
    gpu.draw_queue = nullptr;
    view.before_read = nullptr;
}

void DrawQueue::add(const Registers& registers, LocatedInputs inputs, const Viewport& viewport,
                    const FragmentState& state) {
    const u64 elements = inputs.vertices.elements();
    auto draw = std::make_unique<WaitingDraw>(state);
    draw->unread.emplace(registers, std::move(inputs), viewport);
    add(std::move(draw), elements);
}

void DrawQueue::add(AssembledTriangles triangles, const FragmentState& state) {
    const u64 elements = std::max(triangles.vertices.size(), triangles.indices.size());
    auto draw = std::make_unique<WaitingDraw>(state);
    draw->triangles = std::move(triangles);
    add(std::move(draw), elements);
}

void DrawQueue::finish() {
    if (waiting.draws.empty()) return;
    // The queue is emptied first: a draw that had to be alone may read its own buffers, which calls
    // `before_read` and would come back here.
    const Waiting taken = std::exchange(waiting, {});

    const auto begin = [&](size_t k) { taken.draws[k]->begin(view); };
    if (taken.elements >= smallest_parallel_element_count)
        base::WorkPool::shared().parallel_for(taken.draws.size(), begin);
    else
        for (size_t k = 0; k < taken.draws.size(); ++k) begin(k);

    base::FrameVector<RasterDraw> rasters;
    rasters.reserve(taken.draws.size());
    for (const auto& draw : taken.draws) {
        if (draw->raster) rasters.push_back(std::move(*draw->raster));
    }
    raster_in_parallel(rasters);
    for (RasterDraw& raster : rasters) end_software_draw(view, raster);
}

void DrawQueue::add(std::unique_ptr<WaitingDraw> draw, u64 elements) {
    FragmentState& state = draw->state;
    const bool alone = needs_to_be_alone(state);
    if (alone) {
        finish();
    } else {
        claim_buffers(state);
        copy_tables(state);
    }
    waiting.elements += elements;
    for (const TextureUnitState& unit : state.textures)
        waiting.texels += unit.texels ? unit.texels->size() : 0;
    waiting.draws.push_back(std::move(draw));
    if (alone || is_full()) finish();
}

/// Draws can wait together only if each draws straight into guest memory, not into a copy of it.
bool DrawQueue::needs_to_be_alone(const FragmentState& state) const {
    const auto color = color_buffer_of(state), depth = depth_buffer_of(state);
    const auto is_copied = [&](const auto& buffer) {
        return buffer && !direct_view(view, bytes_of(*buffer));
    };
    return is_copied(color) || is_copied(depth) ||
           (color && depth && overlap(bytes_of(*color), bytes_of(*depth)));
}

/// Finishes the waiting draws if this one uses some of their bytes as a different buffer: such draws cannot
/// be carried out together, strip by strip.
void DrawQueue::claim_buffers(const FragmentState& state) {
    const auto wanted = {color_buffer_of(state), depth_buffer_of(state)};
    for (const auto& buffer : wanted) {
        const auto clashes = [&](const TiledBuffer& held) {
            return held != *buffer && overlap(bytes_of(held), bytes_of(*buffer));
        };
        if (buffer && std::ranges::any_of(waiting.buffers, clashes)) finish();
    }
    for (const auto& buffer : wanted) {
        if (buffer && std::ranges::count(waiting.buffers, *buffer) == 0) waiting.buffers.push_back(*buffer);
    }
}

void DrawQueue::copy_tables(FragmentState& state) {
    if (state.lighting) state.lighting_luts = current_copy(waiting.lighting_luts, *state.lighting_luts);
    if (state.procedural) state.proctex_luts = current_copy(waiting.proctex_luts, *state.proctex_luts);
    if (state.fog) state.fog_lut = current_copy(waiting.fog_luts, *state.fog_lut);
}

bool DrawQueue::is_full() const {
    return waiting.draws.size() >= max_draws || waiting.elements >= max_elements ||
           waiting.texels >= max_texels;
}

/// Finishes the draws if the range may touch their buffers. One outside VRAM and FCRAM always may: it is read
/// through the title's mappings, which can show any bytes under another address.
void DrawQueue::before_read(GuestRange range) {
    const auto is_read = [&](const TiledBuffer& buffer) { return overlap(bytes_of(buffer), range); };
    if (!direct_view(view, range) || std::ranges::any_of(waiting.buffers, is_read)) finish();
}

} // namespace gpu
