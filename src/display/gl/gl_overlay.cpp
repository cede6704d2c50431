/*
 * Applies a frame's texture changes, draws its meshes as clipped, blended triangles over what the
 * framebuffer already holds, then drops the textures that the frame is done with. One vertex array
 * and two buffers serve every mesh: each draw refills the buffers, so of a frame's data only the
 * textures last. `gl_overlay_new` must come first, because later draws rely on the vertex layout
 * that it records.
 */
#include "display/gl/gl_overlay.h"

#include <algorithm>

#include "embedded/overlay_fragment_shader.h"
#include "embedded/overlay_vertex_shader.h"

namespace display {

namespace {

// The vertex array remembers the attribute pointers, the vertex buffer they were made with and the
// index buffer bound meanwhile, so a draw needs no new description.
void describe_vertices(const GlFunctions& gl, const GlOverlay& overlay) {
    const auto attribute = [&](GLuint location, GLint count, GLenum type, size_t offset) {
        gl.EnableVertexAttribArray(location);
        // Bytes are normalized: a color byte of 255 reaches the shader as 1.0. Floats pass
        // unchanged.
        gl.VertexAttribPointer(location, count, type, type != GL_FLOAT, sizeof(OverlayVertex),
                               reinterpret_cast<const void*>(offset));
    };
    gl.BindVertexArray(*overlay.vertex_array);
    gl.BindBuffer(GL_ARRAY_BUFFER, *overlay.vertex_buffer);
    gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, *overlay.index_buffer);
    attribute(0, 2, GL_FLOAT, offsetof(OverlayVertex, x));
    attribute(1, 2, GL_FLOAT, offsetof(OverlayVertex, u));
    attribute(2, 4, GL_UNSIGNED_BYTE, offsetof(OverlayVertex, color));
    gl.BindVertexArray(0);
}

/// False when there is no such texture.
bool bind_texture(const GlFunctions& gl, const GlOverlay& overlay, u64 id) {
    const auto texture = overlay.textures.find(id);
    if (texture == overlay.textures.end()) return false;
    gl.BindTexture(GL_TEXTURE_2D, *texture->second);
    return true;
}

void apply_update(const GlFunctions& gl, GlOverlay& overlay, const OverlayTextureUpdate& update) {
    if (!holds_picture(update.rgba.size(), update.width, update.height)) return;
    // With a position, the update changes part of a texture that must already exist. Without one,
    // it brings a whole new texture.
    if (update.position) {
        const auto [x, y] = *update.position;
        if (bind_texture(gl, overlay, update.id))
            gl_update_texture(gl, x, y, update.width, update.height, update.rgba.data());
        return;
    }
    auto texture = gl_new_texture(gl, update.filter == OverlayFilter::nearest ? GL_NEAREST : GL_LINEAR);
    if (!texture) return;
    gl_allocate_texture(gl, update.width, update.height, update.rgba.data());
    // Takes the place of a texture already held under this id, so size and filter may change.
    overlay.textures[update.id] = std::move(*texture);
}

void draw_mesh(const GlFunctions& gl, const GlOverlay& overlay, const OverlayMesh& mesh, u32 width,
               u32 height) {
    const ClipRect clip{mesh.clip.min_x, mesh.clip.min_y, std::min(mesh.clip.max_x, width),
                        std::min(mesh.clip.max_y, height)};
    // Must precede the subtractions below, which are unsigned: in a window 800 wide, a clip from
    // 900 to 1000 is cut to 900 to 800 and its width would wrap around.
    if (clip.max_x <= clip.min_x || clip.max_y <= clip.min_y || mesh.indices.empty()) return;
    if (!bind_texture(gl, overlay, mesh.texture)) return;

    // OpenGL counts rows from the bottom: in a window 720 high, a clip from row 100 to 300 starts
    // at 720 - 300 = 420 and is 200 high.
    gl.Scissor(clip.min_x, height - clip.max_y, clip.max_x - clip.min_x, clip.max_y - clip.min_y);
    gl.BufferData(GL_ARRAY_BUFFER, std::span(mesh.vertices).size_bytes(), mesh.vertices.data(),
                  GL_STREAM_DRAW);
    gl.BufferData(GL_ELEMENT_ARRAY_BUFFER, std::span(mesh.indices).size_bytes(), mesh.indices.data(),
                  GL_STREAM_DRAW);
    gl.DrawElements(GL_TRIANGLES, static_cast<GLsizei>(mesh.indices.size()), GL_UNSIGNED_INT, nullptr);
}

void draw_meshes(const GlFunctions& gl, const GlOverlay& overlay, std::span<const OverlayMesh> meshes,
                 u32 width, u32 height) {
    gl.Viewport(0, 0, width, height);
    gl.Enable(GL_BLEND);
    gl.BlendEquation(GL_FUNC_ADD);
    // Colors count as already multiplied by their alpha. The alpha factors keep an opaque
    // framebuffer opaque: where it holds 1, the result is 1.
    gl.BlendFuncSeparate(GL_ONE, GL_ONE_MINUS_SRC_ALPHA, GL_ONE_MINUS_DST_ALPHA, GL_ONE);
    gl.Enable(GL_SCISSOR_TEST);
    gl.UseProgram(*overlay.program);
    gl.Uniform2f(gl.GetUniformLocation(*overlay.program, "size"), static_cast<f32>(width),
                 static_cast<f32>(height));
    gl.Uniform1i(gl.GetUniformLocation(*overlay.program, "image"), 0);
    gl.BindVertexArray(*overlay.vertex_array);
    // Unlike the index buffer, this binding is not part of the vertex array, and `draw_mesh` fills
    // whatever is bound here.
    gl.BindBuffer(GL_ARRAY_BUFFER, *overlay.vertex_buffer);

    for (const OverlayMesh& mesh : meshes) draw_mesh(gl, overlay, mesh, width, height);

    gl.BindVertexArray(0);
    // Clearing obeys the scissor test, so if it stayed on, the next frame's clear would reach only
    // the last mesh's clip.
    gl.Disable(GL_SCISSOR_TEST);
    gl.Disable(GL_BLEND);
}

} // namespace

base::Result<GlOverlay> gl_overlay_new(const GlFunctions& gl) {
    auto program = gl_link_program(gl, embedded::overlay_vertex_shader, embedded::overlay_fragment_shader);
    auto vertex_array = gl_new_vertex_array(gl);
    auto vertex_buffer = gl_new_buffer(gl), index_buffer = gl_new_buffer(gl);
    for (const auto* made : {&program, &vertex_array, &vertex_buffer, &index_buffer}) TRY(*made);

    GlOverlay overlay{std::move(*program), std::move(*vertex_array), std::move(*vertex_buffer),
                      std::move(*index_buffer)};
    describe_vertices(gl, overlay);
    return overlay;
}

void gl_paint_overlay(const GlFunctions& gl, GlOverlay& overlay, const OverlayFrame& frame, u32 width,
                      u32 height) {
    // The uploads and binds below act on the active unit, and the shader reads its image from unit
    // 0.
    gl.ActiveTexture(GL_TEXTURE0);
    for (const OverlayTextureUpdate& update : frame.texture_updates) apply_update(gl, overlay, update);
    if (!frame.meshes.empty()) draw_meshes(gl, overlay, frame.meshes, width, height);
    // Comes last because this frame's meshes may still use these textures. An unknown id does
    // nothing.
    for (const u64 id : frame.textures_to_free) overlay.textures.erase(id);
}

} // namespace display
