/*
 * Uploads up to three screen pictures into textures, draws them as quads on a black window and
 * paints the overlay on top. Each frame runs in that order: the uploads settle which pictures are
 * current, and this decides both the layout and which quads are drawn. Programs are linked in
 * advance, one for each sampling mode, and each quad picks its own by comparing the picture's size
 * with its size in the window. Texture unit 0 is the active one between steps, and code that
 * switches units must switch back.
 */
#include "display/gl/gl_presenter.h"

#include "base/log/log.h"
#include "base/sat.h"
#include "display/gl/gl_overlay.h"
#include "display/screen_sampling.h"
#include "embedded/screen_fragment_shader.h"
#include "embedded/screen_vertex_shader.h"
#include "embedded/stereo_fragment_shader.h"

namespace display {

namespace {

constexpr base::Log logger{"morvek_gpu::backend::gl"};

/// Indexed by `Sampling`.
using ScreenPrograms = std::array<GlObject, sampling_count>;

// The size is that of the storage allocated so far. It starts as 0x0, which no accepted picture
// has, so the first upload allocates.
struct ScreenTexture {
    GlObject texture;
    u32 width = 0, height = 0;
    /// Whether the texture holds this frame's picture.
    bool current = false;
};

// Links the same source once for each mode, with the mode as a constant in front, so a shader need
// not be told its mode at run time. The position in the array is the mode's number, which
// `draw_quad` uses as its index.
base::Result<ScreenPrograms> link_screen_programs(const GlFunctions& gl, std::string_view fragment_source) {
    ScreenPrograms programs;
    for (size_t mode = 0; mode < programs.size(); ++mode) {
        auto program = gl_link_program(gl, embedded::screen_vertex_shader,
                                       fmt::format("const int mode = {};\n{}", mode, fragment_source));
        TRY(program);
        programs[mode] = std::move(*program);
    }
    return programs;
}

void gl_upload_screen(const GlFunctions& gl, ScreenTexture& screen, const gpu::ScreenImage& image) {
    const auto* picture = std::get_if<gpu::CpuPicture>(&image.content);
    // Set anew for each frame, so that a screen without a usable picture stays black instead of
    // showing an earlier one. The size check also keeps the upload from reading past the end of
    // the pixels.
    screen.current = picture && picture->rgba && image.width != 0 && image.height != 0 &&
                     holds_picture(picture->rgba->size(), image.width, image.height);
    if (!screen.current) return;

    gl.BindTexture(GL_TEXTURE_2D, *screen.texture);
    // Storage of the right size is overwritten in place; only a change of size allocates again.
    if (image.width == screen.width && image.height == screen.height) {
        gl_update_texture(gl, 0, 0, image.width, image.height, picture->rgba->data());
        return;
    }
    gl_allocate_texture(gl, image.width, image.height, picture->rgba->data());
    screen.width = image.width;
    screen.height = image.height;
}

// The program must be in use, because `Uniform1i` sets the current program's value. A name that
// the linked program lacks gives location -1, which OpenGL ignores.
void set_uniform(const GlFunctions& gl, const GlObject& program, const char* name, GLint value) {
    gl.Uniform1i(gl.GetUniformLocation(*program, name), value);
}

void gl_use_screen_program(const GlFunctions& gl, const GlObject& program, const ScreenView& view) {
    gl.UseProgram(*program);
    set_uniform(gl, program, "screen", 0);
    // The shader gets a multiple of 90: an orientation of value 3 becomes 270.
    set_uniform(gl, program, "orientation", static_cast<GLint>(view.orientation) * 90);
}

/// Where two screens touch, both have the same edge but for rounding errors, and must end at the same pixel.
i32 whole_pixels(f32 edge) {
    constexpr f32 more_than_rounding_errors = 1.0f / 64;
    // Edges computed as 539.999 and 540.001 become about 540.015 and 540.017, so both fall on the
    // same side of 540.
    return base::sat<i32>(edge + more_than_rounding_errors);
}

std::string_view driver_text(const GlFunctions& gl, GLenum which) {
    const GLubyte* text = gl.GetString(which);
    // `GetString` gives null on failure, from which no string view may be made.
    return text ? reinterpret_cast<const char*>(text) : "";
}

} // namespace

struct GlScreenPresenter::Objects {
    GlFunctions gl;
    ScreenPrograms screen_programs, stereo_programs;
    /// Has no buffers: the vertex shader makes up its triangle.
    GlObject vertex_array;
    ScreenTexture left, bottom, right;
    GlOverlay overlay;

    // Draws both eyes in one pass: the left picture on unit 0, as for a single screen, and the
    // right one on unit 1. Unit 0 is made active again because `draw_quad` then binds the left
    // picture to the active unit.
    void use_stereo_program(const GlObject& program, const ScreenView& view, f32 window_height) const {
        gl_use_screen_program(gl, program, view);
        set_uniform(gl, program, "right_eye", 1);
        set_uniform(gl, program, "stereo", stereo_number(view.stereo));
        set_uniform(gl, program, "swap", view.swap_eyes);
        gl.Uniform1f(gl.GetUniformLocation(*program, "height"), window_height);
        gl.ActiveTexture(GL_TEXTURE1);
        gl.BindTexture(GL_TEXTURE_2D, *right.texture);
        gl.ActiveTexture(GL_TEXTURE0);
    }

    // A quad for both eyes gets the left texture; `use_stereo_program` adds the right one.
    const ScreenTexture& texture_for(ScreenSlot slot) const {
        if (slot == ScreenSlot::bottom) return bottom;
        return slot == ScreenSlot::right_eye ? right : left;
    }

    // Skips a screen that has no current picture. The size comes from the difference of two
    // rounded edges, not from rounding the size itself, so neighbors that share an edge leave
    // neither a gap nor an overlap.
    void draw_quad(const ScreenQuad& quad, const ScreenView& view, f32 window_height) const {
        const ScreenTexture& screen = texture_for(quad.slot);
        if (!screen.current) return;
        const ScreenRect& rect = quad.rect;
        // OpenGL counts rows from the bottom.
        const i32 left = whole_pixels(rect.x), width = whole_pixels(rect.x + rect.width) - left;
        // With a window 720 high, a quad at y 0 that is 480 high starts at row 720 - 480 = 240 and
        // ends at row 720.
        const i32 bottom_row = whole_pixels(window_height - (rect.y + rect.height));
        const i32 height = whole_pixels(window_height - rect.y) - bottom_row;

        // Both eyes' pictures have the same size.
        const ScreenExtent shown{static_cast<f32>(width), static_cast<f32>(height)};
        const auto mode = static_cast<size_t>(sampling_for(screen.width, screen.height, shown, view));
        if (quad.slot == ScreenSlot::both_eyes)
            use_stereo_program(stereo_programs[mode], view, window_height);
        else
            gl_use_screen_program(gl, screen_programs[mode], view);

        // No uniform carries the quad's place: the viewport alone puts the triangle there.
        gl.Viewport(left, bottom_row, width, height);
        gl.BindTexture(GL_TEXTURE_2D, *screen.texture);
        gl.DrawArrays(GL_TRIANGLES, 0, 3);
    }
};

base::Result<GlScreenPresenter> GlScreenPresenter::create(void* (*get_proc_address)(const char* name)) {
    const auto functions = load_gl_functions(get_proc_address);
    TRY(functions);
    const GlFunctions& gl = *functions;
    logger.info("OpenGL {} on {}", driver_text(gl, GL_VERSION), driver_text(gl, GL_RENDERER));

    // Both sets are linked before either is checked; the first failure is then returned, and
    // nothing has been stored yet.
    auto screen = link_screen_programs(gl, embedded::screen_fragment_shader);
    auto stereo = link_screen_programs(gl, embedded::stereo_fragment_shader);
    for (const auto* linked : {&screen, &stereo}) TRY(*linked);
    auto vertex_array = gl_new_vertex_array(gl);
    auto left = gl_new_texture(gl, GL_LINEAR), bottom = gl_new_texture(gl, GL_LINEAR),
         right = gl_new_texture(gl, GL_LINEAR);
    for (const auto* made : {&vertex_array, &left, &bottom, &right}) TRY(*made);
    auto overlay = gl_overlay_new(gl);
    TRY(overlay);

    GlScreenPresenter presenter;
    // Copies of a presenter share these objects. The shared pointer also lets the header leave
    // `Objects` undefined.
    presenter.objects = std::make_shared<Objects>(Objects{.gl = gl,
                                                          .screen_programs = std::move(*screen),
                                                          .stereo_programs = std::move(*stereo),
                                                          .vertex_array = std::move(*vertex_array),
                                                          .left = {std::move(*left)},
                                                          .bottom = {std::move(*bottom)},
                                                          .right = {std::move(*right)},
                                                          .overlay = std::move(*overlay)});
    return presenter;
}

void GlScreenPresenter::present(u32 width, u32 height, const ScreenView& view, const ScreenImages& images,
                                const OverlayFrame& overlay) {
    const GlFunctions& gl = objects->gl;
    // All three uploads come before the layout, which asks below whether the right eye has a
    // picture.
    gl_upload_screen(gl, objects->left, images.left);
    gl_upload_screen(gl, objects->bottom, images.bottom);
    gl_upload_screen(gl, objects->right, images.right);

    gl.Viewport(0, 0, width, height);
    gl.ClearColor(0, 0, 0, 1);
    // Whatever no quad covers keeps this black.
    gl.Clear(GL_COLOR_BUFFER_BIT);
    // A core context draws nothing without a bound vertex array, even when no attributes are read.
    gl.BindVertexArray(*objects->vertex_array);
    for (const ScreenQuad& quad : screen_quads(width, height, view, objects->right.current))
        objects->draw_quad(quad, view, static_cast<f32>(height));
    gl.BindVertexArray(0);

    // Comes after the screens, since it blends with the pixels they left.
    gl_paint_overlay(gl, objects->overlay, overlay, width, height);
}

} // namespace display
