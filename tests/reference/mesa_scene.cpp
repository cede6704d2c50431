/*
 * Drives our GPU and Mesa's OpenGL from the same vertices, texels and parameter word, translating
 * wherever the two disagree on depth range, row order or filter names. The constructor makes a
 * context current and gives both sides equal contents. `set_textures` and `draw_both` then feed
 * both, and `check_pictures` waits for Mesa before it compares pixels. OpenGL calls go to
 * whichever context is current, so a scene must be finished before another context is made current
 * on the same thread.
 */
#include "mesa_scene.h"

#include <cmath>

#include <doctest/doctest.h>

#include "base/environment.h"
#include "gpu/formats/tiling.h"
#include "support/pictures.h"

using namespace gpu;

namespace {

// With 16 cells each way, a cell is 16 pixels wide and high.
constexpr u32 picture_side = 256;

// `glVertex4f` comes last because it completes the vertex with the attributes current at that
// moment. The quaternion and the view vector travel as the coordinates of texture units 6 and 7.
void emit_vertex(const ShadedVertex& v) {
    glColor4fv(v.color.data());
    for (u32 set = 0; set < 3; ++set)
        glMultiTexCoord4f(GL_TEXTURE0 + set, v.uv[set][0], v.uv[set][1], 0, set == 0 ? v.uv0_w : 1);
    glMultiTexCoord4fv(GL_TEXTURE6, v.quaternion.data());
    glMultiTexCoord3fv(GL_TEXTURE7, v.view.data());
    // Our depth runs from z = 0 to z = -w, OpenGL's from -w to w.
    const auto [x, y, z, w] = v.position;
    // z = 0 gives -w and z = -w gives 2w - w = w, the two ends of OpenGL's range.
    glVertex4f(x, y, -2 * z - w, w);
}

// The channels are made signed before the subtraction, which would otherwise wrap around when b's
// is larger. Alpha counts like the others: 0xFF102030 and 0xFF122030 differ by 2.
i32 largest_difference(u32 a, u32 b) {
    i32 largest = 0;
    for (u32 low = 0; low < 32; low += 8)
        largest = std::max(largest, std::abs(i32(bits(a, low, 8)) - i32(bits(b, low, 8))));
    return largest;
}

} // namespace

MesaScene::MesaScene() : RasterScene(picture_side, picture_side), mesa_pixels(width * height) {
    // Without these Mesa filters textures in 8 bits and guesses the level of detail.
    base::set_environment_variable("GALLIVM_PERF", "no_aos_sampling,no_rho_approx,no_quad_lod,no_brilinear");
    context = OSMesaCreateContextExt(OSMESA_RGBA, 24, 8, 0, nullptr);
    // Mesa draws straight into `mesa_pixels`, so the vector must not be resized while the context
    // lives.
    REQUIRE(OSMesaMakeCurrent(context, mesa_pixels.data(), GL_UNSIGNED_BYTE, width, height));
    glDisable(GL_DITHER);
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    const std::vector<u32> noise = random.words(width * height);
    // The raster position starts in the lower left corner, so the first word of the noise lands in
    // the bottom row, as it does on our side below.
    glDrawPixels(width, height, GL_RGBA, GL_UNSIGNED_BYTE, noise.data());
    for (u32 k = 0; k < noise.size(); ++k) {
        encode_pixel(ColorFormat::Rgba8, noise[k], color_bytes(k % width, k / width));
        // All 24 depth bits set mean 1, and the zero byte above them is the stencil. As each word
        // is the same, the order of pixels in memory does not matter.
        base::store<u32>(&vram()[depth_offset + 4 * k], 0xFFFFFF);
    }
}

// The context goes first; `mesa_pixels`, which it draws into, is freed after this body.
MesaScene::~MesaScene() {
    OSMesaDestroyContext(context);
}

void MesaScene::set_textures(u32 unit, u32 side, std::span<const u32> texels, u32 parameters) {
    set_texture(unit, side, side, texels, parameters);
    glActiveTexture(GL_TEXTURE0 + unit);
    glBindTexture(GL_TEXTURE_2D, unit + 1);
    glEnable(GL_TEXTURE_2D);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    GLint level = 0;
    // `texels` holds the levels one after another, the largest first, and must end exactly with
    // one. From side 8, 64 + 16 + 4 + 1 = 85 texels make four levels.
    for (; !texels.empty(); texels = texels.subspan(side * side), side /= 2, ++level) {
        // OpenGL's first row is at v = 0, ours at v = 1.
        std::vector<u32> upside_down;
        // With side 4, k = 0 reads texel 12, the start of the last row, and k = 15 reads texel 3.
        for (u32 k = 0; k < side * side; ++k)
            upside_down.push_back(texels[(side - 1 - k / side) * side + k % side]);
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, side, side, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     upside_down.data());
    }
    constexpr GLint wraps[] = {GL_CLAMP_TO_EDGE, GL_CLAMP_TO_BORDER, GL_REPEAT, GL_MIRRORED_REPEAT};
    constexpr GLint filters[] = {GL_NEAREST, GL_LINEAR};
    // The first index chooses the filter between levels, the second the one within a level.
    constexpr GLint mip_filters[2][2] = {{GL_NEAREST_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_NEAREST},
                                         {GL_NEAREST_MIPMAP_LINEAR, GL_LINEAR_MIPMAP_LINEAR}};
    const GLint magnification = filters[bit(parameters, 1)];
    // Without this limit OpenGL would expect levels down to 1x1 and treat a shorter chain as
    // incomplete.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level - 1);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, magnification);
    // A single level leaves nothing to choose between, so the magnification filter serves both
    // ways and bits 2 and 24 have no effect.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER,
                    level == 1 ? magnification : mip_filters[bit(parameters, 24)][bit(parameters, 2)]);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wraps[bits(parameters, 12, 2)]);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wraps[bits(parameters, 8, 2)]);
    // Read from our register at this moment, so the border colour must be there before the call.
    glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR,
                     unpack_color_register(registers[reg::texture_unit[unit]]).data());
}

// Cells count from the lower left, row by row. Number 17 is column 1 of row 1 and spans -0.875 to
// -0.75 both ways. The two triangles share their corners' values, so that no seam shows along the
// diagonal.
std::vector<ShadedVertex> MesaScene::cell(u32 number) {
    const auto corner = [&](u32 right, u32 up) {
        return random.vertex(2.0f * (number % grid + right) / grid - 1,
                             2.0f * (number / grid + up) / grid - 1, 0);
    };
    const ShadedVertex corners[] = {corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 1)};
    return {corners[0], corners[1], corners[2], corners[0], corners[2], corners[3]};
}

void MesaScene::draw_both(std::vector<ShadedVertex> vertices) {
    // 2048 steps per unit, as the 256 pixels span two units. An x / w of 0.3 is 614.4 steps and
    // becomes 614 / 2048. Rounding happens after the division by w, where the pixels are, and is
    // then multiplied back.
    constexpr f32 steps = 16 * picture_side / 2;
    const bool projective = bits(registers[reg::texture0_parameters], 28, 3) == 3;
    glBegin(GL_TRIANGLES);
    for (ShadedVertex& vertex : vertices) {
        auto& [x, y, z, w] = vertex.position;
        for (f32* coordinate : {&x, &y}) *coordinate = std::round(*coordinate / w * steps) / steps * w;
        // OpenGL divides by this coordinate in any case, so it has to be 1 unless our texture unit
        // divides too.
        if (!projective) vertex.uv0_w = 1;
        emit_vertex(vertex);
    }
    glEnd();
    draw_through_list(vertices);
}

void MesaScene::check_pictures(std::string_view name, i32 tolerance) {
    glFinish();
    REQUIRE(glGetError() == GL_NO_ERROR);
    u32 differing = 0;
    std::vector<u8> side_by_side;
    // Row 0 is the bottom one, while the picture that is kept starts at the top. Our pixels go on
    // the left, Mesa's on the right.
    for (u32 y = height; y-- > 0;) {
        for (u32 x = 0; x < width; ++x)
            differing += largest_difference(pixel(x, y), mesa_pixels[y * width + x]) > tolerance;
        for (u32 x = 0; x < 2 * width; ++x)
            base::append(side_by_side,
                         (x < width ? pixel(x, y) : mesa_pixels[y * width + x - width]) | 0xFF000000);
    }
    keep_picture(fmt::format("mesa-{}", name), side_by_side, 2 * width, height);
    INFO(std::string(name));
    // For 65536 pixels the integer division gives 65, so at most 64 may differ.
    CHECK(differing < width * height / 1000);
}
