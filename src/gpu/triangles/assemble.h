// Turns shaded vertices into triangles in window space: topology, clipping against the near and far planes,
// the viewport, and face culling. Pure functions, safe on any thread.
#pragma once

#include <optional>
#include <span>

#include "gpu/triangles/viewport.h"
#include "gpu/vertex/vertex.h"

namespace gpu {

/// None when w is too small to divide by. The vertical flip is not applied.
std::optional<WindowVertex> to_window(const ShadedVertex& vertex, const Viewport& viewport);

/// 0 keeps every triangle; 1 and the other two keep opposite windings.
u32 cull_mode(const Registers& registers);

/// `positions` names each element's vertex; without it the vertices are in element order.
AssembledTriangles assemble_triangles(const Registers& registers, std::span<const ShadedVertex> vertices,
                                      std::optional<std::span<const u32>> positions,
                                      const Viewport& viewport);

} // namespace gpu
