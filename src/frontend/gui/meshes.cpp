/*
 * Turns a finished frame of the toolkit into meshes, one for each draw command that has triangles,
 * in the order in which they are painted. The commands of a list share its vertices and indices,
 * so the part that belongs to a command is cut out and copied. On the way, points become pixels
 * and colours are premultiplied.
 */
#include "frontend/gui/meshes.h"

#include <algorithm>

#include "base/sat.h"
#include "frontend/gui/context.h"

namespace frontend::gui {

namespace {

display::ClipRect clip_of(ImVec4 points, Canvas canvas) {
    // An edge past the canvas is brought back to it: at scale 1.5 and a width of 1920, 10.4
    // becomes 16 and 1300 becomes 1920.
    const auto edge = [&](f32 at, u32 limit) {
        return std::min(base::sat<u32>(std::round(at * canvas.scale)), limit);
    };
    const auto [width, height] = canvas.size;
    return {edge(points.x, width), edge(points.y, height), edge(points.z, width), edge(points.w, height)};
}

// Plain shapes use the font atlas too, but their corners all sit on its white pixel. They keep
// their fractional positions; only letters are moved to whole pixels.
display::OverlayVertex vertex_of(const ImDrawVert& vertex, f32 scale, bool from_font_atlas) {
    ImVec2 position = vertex.pos * scale;
    // At 150 %, every other point lies between two pixels, where a letter would be blurred. The bias makes
    // all four of its corners go the same way.
    if (from_font_atlas && vertex.uv != GImGui->DrawListSharedData.TexUvWhitePixel)
        position = ImFloor(position + ImVec2(0.52f, 0.52f));
    return {position.x, position.y, vertex.uv.x, vertex.uv.y,
            premultiply(std::bit_cast<std::array<u8, 4>>(vertex.col))};
}

display::OverlayMesh mesh_of(const ImDrawList& list, const ImDrawCmd& command, Canvas canvas) {
    const std::span indices(list.IdxBuffer.Data + command.IdxOffset, command.ElemCount);
    // There must be at least one index, which `meshes_of` sees to. If they run from 40 to 43, just
    // those four vertices are copied, and the indices become 0 to 3.
    const auto [first, last] = std::ranges::minmax(indices);
    const std::span vertices(list.VtxBuffer.Data + command.VtxOffset + first, last - first + 1);
    const bool from_font_atlas = command.TexRef._TexData != nullptr;

    display::OverlayMesh mesh{.texture = command.GetTexID(), .clip = clip_of(command.ClipRect, canvas)};
    mesh.indices.resize(indices.size());
    std::ranges::transform(indices, mesh.indices.begin(), [base = first](u32 index) { return index - base; });
    mesh.vertices.resize(vertices.size());
    std::ranges::transform(vertices, mesh.vertices.begin(), [&](const ImDrawVert& vertex) {
        return vertex_of(vertex, canvas.scale, from_font_atlas);
    });
    return mesh;
}

} // namespace

std::vector<display::OverlayMesh> meshes_of(const ImDrawData& frame, Canvas canvas) {
    std::vector<display::OverlayMesh> meshes;
    for (const ImDrawList* list : frame.CmdLists)
        for (const ImDrawCmd& command : list->CmdBuffer)
            if (command.ElemCount != 0 && !command.UserCallback)
                meshes.push_back(mesh_of(*list, command, canvas));
    return meshes;
}

} // namespace frontend::gui
