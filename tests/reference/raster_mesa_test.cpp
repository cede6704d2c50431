/*
 * Checks our GPU against Mesa by giving both the same state and the same triangles. A test writes
 * a setting twice, once into `registers` or a lookup table and once through OpenGL calls, so the
 * two must be changed together. `draw_both` then draws on both sides and `check_pictures` ends the
 * test by comparing the results. The arrays of OpenGL names are indexed by our register codes,
 * which keeps the two forms of a setting in step. The test of compressed textures draws nothing
 * and compares decoded texels directly.
 */
#include <doctest/doctest.h>

#include <cmath>

#include "mesa_scene.h"

using namespace gpu;

namespace {

// Tests that loop up to this number give every cell its own quad and read the settings off the
// cell number, so one picture covers many settings.
constexpr u32 cells = MesaScene::grid * MesaScene::grid;
constexpr u32 texture0 = 3;

// OpenGL's names, in the order of our codes.
constexpr GLenum compare_functions[] = {GL_NEVER, GL_ALWAYS, GL_EQUAL,   GL_NOTEQUAL,
                                        GL_LESS,  GL_LEQUAL, GL_GREATER, GL_GEQUAL};
// Eight names for a field of three bits: whatever a random register word holds there is a valid
// index.
constexpr GLenum stencil_actions[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                                      GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};
// Five names only, so codes have to stay in 0..4.
constexpr GLenum blend_equations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN,
                                      GL_MAX};
// Fifteen names, so code 15 must not be used. The last one is kept for source factors, as older
// OpenGL does not take it for a destination.
constexpr GLenum blend_factors[] = {GL_ZERO,
                                    GL_ONE,
                                    GL_SRC_COLOR,
                                    GL_ONE_MINUS_SRC_COLOR,
                                    GL_DST_COLOR,
                                    GL_ONE_MINUS_DST_COLOR,
                                    GL_SRC_ALPHA,
                                    GL_ONE_MINUS_SRC_ALPHA,
                                    GL_DST_ALPHA,
                                    GL_ONE_MINUS_DST_ALPHA,
                                    GL_CONSTANT_COLOR,
                                    GL_ONE_MINUS_CONSTANT_COLOR,
                                    GL_CONSTANT_ALPHA,
                                    GL_ONE_MINUS_CONSTANT_ALPHA,
                                    GL_SRC_ALPHA_SATURATE};
// Sixteen names, one for each value of four bits.
constexpr GLenum logic_ops[] = {
    GL_CLEAR, GL_AND, GL_AND_REVERSE, GL_COPY, GL_SET,   GL_COPY_INVERTED, GL_NOOP,       GL_INVERT,
    GL_NAND,  GL_OR,  GL_NOR,         GL_XOR,  GL_EQUIV, GL_AND_INVERTED,  GL_OR_REVERSE, GL_OR_INVERTED};

/// Fragments become whole bytes of noise, so that neither side has anything to round before the output stage.
void draw_texels_only(MesaScene& scene) {
    // An 8 by 8 texture, one random word for each texel. Both wrap fields are 2 and the filter
    // bits stay 0, so texels are not mixed with their neighbours.
    scene.set_textures(0, 8, scene.random.words(64), 0x2200);
    scene.set_stage(0, CombinerOperation::replace, texture0);
}

/// One half of a combiner stage, on both sides. Gives the fields of the source, operand, operation and scale
/// words.
std::array<u32, 4> random_combiner(SceneRandom& random, bool alpha) {
    using Choice = std::pair<u32, GLint>;
    // The dot product exists for colour only. The eighth entry is therefore a plain modulate for
    // alpha, while for colour it is itself a pick between the dot product and modulate, which
    // gives the dot product half the share of a full entry.
    const auto [operation, gl_operation] = random.pick<Choice>(
        {{0, GL_REPLACE},
         {1, GL_MODULATE},
         {2, GL_ADD},
         {3, GL_ADD_SIGNED},
         {4, GL_INTERPOLATE},
         {5, GL_SUBTRACT},
         {8, GL_MODULATE_ADD_ATI},
         alpha ? Choice{1, GL_MODULATE} : random.pick<Choice>({{6, GL_DOT3_RGB}, {1, GL_MODULATE}})});
    // Our code is the exponent of the factor: 0, 1 and 2 become 1, 2 and 4 through the shift
    // below, the only scales OpenGL takes. Zero is listed three times to keep more results from
    // being clamped.
    const u32 scale = random.pick({0, 0, 0, 1, 2});
    glTexEnvi(GL_TEXTURE_ENV, alpha ? GL_COMBINE_ALPHA : GL_COMBINE_RGB, gl_operation);
    glTexEnvi(GL_TEXTURE_ENV, alpha ? GL_ALPHA_SCALE : GL_RGB_SCALE, 1 << scale);
    u32 sources = 0, operands = 0;
    for (u32 k = 0; k < 3; ++k) {
        // Sources use our four-bit codes. The previous stage is listed twice, so that later stages
        // more often depend on earlier ones.
        const auto [source, gl_source] = random.pick<Choice>({{0, GL_PRIMARY_COLOR},
                                                              {3, GL_TEXTURE0},
                                                              {4, GL_TEXTURE1},
                                                              {5, GL_TEXTURE2},
                                                              {14, GL_CONSTANT},
                                                              {15, GL_PREVIOUS},
                                                              {15, GL_PREVIOUS}});
        // OpenGL numbers its four operands in a row: colour, one minus colour, alpha, one minus
        // alpha. A colour half can use all four from GL_SRC_COLOR on, an alpha half only the two
        // from GL_SRC_ALPHA on.
        const u32 operand = random.below(alpha ? 2 : 4);
        // OpenGL multiplies its first and third argument, and adds the second.
        const u32 argument = gl_operation == GL_MODULATE_ADD_ATI ? (3 - k) % 3 : k;
        // For GL_MODULATE_ADD_ATI our arguments 0, 1 and 2 go to OpenGL's 0, 2 and 1, otherwise
        // the numbers are the same. Adding the number to the name of argument 0 works because
        // OpenGL numbers these names in a row.
        glTexEnvi(GL_TEXTURE_ENV, (alpha ? GL_SOURCE0_ALPHA : GL_SOURCE0_RGB) + argument, gl_source);
        glTexEnvi(GL_TEXTURE_ENV, (alpha ? GL_OPERAND0_ALPHA : GL_OPERAND0_RGB) + argument,
                  (alpha ? GL_SRC_ALPHA : GL_SRC_COLOR) + operand);
        // Argument k takes the k-th group of four bits: sources 3, 15 and 5 give 0x5F3.
        sources |= source << 4 * k;
        operands |= operand << 4 * k;
    }
    return {sources, operands, operation, scale};
}

// The program has no vertex shader, so OpenGL's fixed vertex stage still runs and fills the
// `gl_TexCoord` and `gl_Color` that the texts read. It stays in use for the later draws of the
// test.
void use_fragment_shader(const char* text) {
    const GLuint shader = glCreateShader(GL_FRAGMENT_SHADER), program = glCreateProgram();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    glAttachShader(program, shader);
    glLinkProgram(program);
    glUseProgram(program);
}

// An entry holds the curve's value at its start and the step to the next entry. With four entries
// and the curve 1 - x, entry 1 is {0.75, -0.25}. The last step needs the curve at exactly 1, so it
// must be defined there too.
template <class Curve> void fill_table(std::span<LutEntry> table, Curve curve) {
    const auto at = [&](size_t k) { return curve(static_cast<f32>(k) / table.size()); };
    for (size_t k = 0; k < table.size(); ++k) table[k] = {at(k), at(k + 1) - at(k)};
}

} // namespace

TEST_CASE_FIXTURE(MesaScene, "coverage, perspective, culling and depth agree with Mesa") {
    glEnable(GL_DEPTH_TEST);
    // 8 and 3 have no common factor, so 24 rounds meet every pair of depth function and culling
    // mode exactly once.
    for (u32 round = 0; round < 24; ++round) {
        const u32 function = round % 8, cull = round % 3;
        registers[reg::depth_color_mask] = 0x1F01 | function << 4;
        registers[reg::cull_mode] = cull;
        glDepthFunc(compare_functions[function]);
        (cull == 0 ? glDisable : glEnable)(GL_CULL_FACE);
        // Mode 1 drops front faces and mode 2 back faces. For mode 0 the call has no effect, as
        // culling was just disabled.
        glCullFace(cull == 1 ? GL_FRONT : GL_BACK);
        draw_both(random.triangles(20, 0.4f));
    }
    check_pictures("depth", 1);
}

TEST_CASE_FIXTURE(MesaScene, "a floor that runs through the near and far planes agrees with Mesa") {
    const auto ground = [&](f32 x, f32 distance) {
        ShadedVertex vertex = random.vertex(0, 0, 0);
        // Depth is 0 at distance 2 and reaches -distance at 8, since -(8 - 2) * 4 / 3 = -8. The
        // corners below lie at 16, -4 and 16, so the triangle crosses both limits and has one
        // corner with a negative w.
        vertex.position = {x, -1 + x / 8, -(distance - 2) * 4 / 3, distance};
        return vertex;
    };
    draw_both({ground(-16, 16), ground(1, -4), ground(8, 16)});
    check_pictures("clipping");
}

TEST_CASE_FIXTURE(MesaScene, "wrap modes, filters and projection agree with Mesa") {
    set_stage(0, CombinerOperation::replace, texture0);
    for (u32 k = 0; k < cells; ++k) {
        registers[reg::texture_unit[0]] = random.word();
        // Bits 0 and 1 of the cell number choose one wrap mode, bits 2 and 3 the other, bit 6 the
        // filter and bit 7 projection. Cell 70 gives 2 << 12 | 1 << 8 | 1 << 1 = 0x2102.
        set_textures(0, 8, random.words(64),
                     k % 4 << 12 | k / 4 % 4 << 8 | bit(k, 6) << 1 | (bit(k, 7) ? 3 << 28 : 0));
        draw_both(cell(k));
    }
    check_pictures("wrapping");
}

TEST_CASE_FIXTURE(MesaScene, "mip levels agree with Mesa") {
    // Mesa's own choice of level uses a rough logarithm. It takes differences between pixels where we take
    // derivatives, which is the same only without perspective.
    use_fragment_shader(R"(#version 130
        uniform sampler2D picture;
        void main() {
            vec2 at = gl_TexCoord[0].xy;
            gl_FragColor = textureLod(picture, at, log2(64.0 * max(length(dFdx(at)), length(dFdy(at)))));
        })");
    std::vector<u32> texels;
    for (u32 level = 0; level < 4; ++level) {
        // Levels have 4096, 1024, 256 and 64 texels. Each raises a different byte by 0xC0, so a
        // texel taken from the wrong level shows as a wrong colour. The noise is cut to 0x3F
        // first, and 0x3F + 0xC0 = 0xFF does not carry into the next byte.
        for (const u32 noise : random.words(4096 >> 2 * level))
            texels.push_back((noise & 0x3F3F3F3F) + (0xC0u << 8 * level));
    }
    set_stage(0, CombinerOperation::replace, texture0);
    for (u32 k = 0; k < cells; ++k) {
        // The three lowest bits of the cell number switch three filter bits on and off, which
        // gives all eight combinations.
        set_textures(0, 64, texels, 0x2200 | bit(k, 0) << 1 | bit(k, 1) << 2 | bit(k, 2) << 24);
        // The bias counts in 1/256 of a level and runs from -384 to 128, or -1.5 to 0.5 levels.
        // The register keeps it as 13 bits of two's complement, so -384 becomes 0x1E80. It is ORed
        // in, so those bits have to be zero after `set_textures`, and this has to follow that
        // call.
        const i32 bias = 64 * (static_cast<i32>(random.below(9)) - 6);
        registers[reg::texture_unit[0] + 3] |= bias & 0x1FFF;
        glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_LOD_BIAS, bias / 256.0f);
        std::vector<ShadedVertex> quad = cell(k);
        for (ShadedVertex& vertex : quad) {
            // Dividing by w beforehand and setting it to 1 takes the perspective out. The right
            // side is worked out in full before the assignment, so the old w is still there for
            // both divisions.
            vertex.position = {vertex.position[0] / vertex.position[3],
                               vertex.position[1] / vertex.position[3], 0, 1};
            // `k / 16` is a whole number, so sixteen cells in a row share a scale: cell 40 gets
            // 3/16. The growing scale moves the cells from large texels towards the smaller
            // levels.
            for (f32& coordinate : vertex.uv[0]) coordinate *= (k / 16 + 1) / 16.0f;
        }
        draw_both(quad);
    }
    check_pictures("mipmaps");
}

TEST_CASE_FIXTURE(MesaScene, "compressed textures decode as Mesa's do") {
    constexpr u32 side = 64;
    // A block of 4 by 4 texels takes 8 bytes, which is half a byte for each texel and 256 blocks
    // here.
    std::vector<u8> ours(side * side / 2), mesas(ours.size());
    // With bit 33 set, a block holds a base colour of five bits and an offset of -4..3 for each
    // channel. Making the two top bits of the base differ keeps it in 8..23, so the second colour
    // stays in 4..26.
    for (u32 k = 0; k < ours.size() / 8; ++k) {
        u64 block = u64{random.word()} << 32;
        block |= random.word();
        // In Mesa's newer format, a second colour that leaves 0..31 means another kind of block.
        if (block >> 33 & 1) block = (block & ~(u64{0x404040} << 40)) | (~block >> 1 & u64{0x404040} << 40);
        const u32 x = k % 16, y = k / 16;
        // Mesa takes the blocks row by row, ours go in tiles of 2 by 2 blocks, 32 blocks to a row
        // of tiles. Block 21 is at x = 5, y = 1 and goes to 0 + 2 * 4 + 1 * 2 + 1 = 11. Mesa also
        // reads the eight bytes in the opposite order.
        base::store(&ours[8 * (y / 2 * 32 + x / 2 * 4 + y % 2 * 2 + x % 2)], block);
        base::store(&mesas[8 * k], base::byte_swap(block));
    }
    base::FrameVector<u32> expected(side * side);
    glCompressedTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB8_ETC2, side, side, 0, mesas.size(),
                           mesas.data());
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, expected.data());
    CHECK(decode_texture(ours, TextureFormat::Etc1, side, side, 1) == expected);
}

TEST_CASE_FIXTURE(MesaScene, "combiners agree with Mesa's texture environments") {
    for (u32 unit = 0; unit < 3; ++unit) set_textures(unit, 8, random.words(64), 0x2202);
    // Mesa compiles a shader for each setting, so each gets several cells.
    for (u32 k = 0; k < cells; ++k) {
        // The test of k is part of the loop's condition, so three cells out of four skip the loop
        // and draw with the settings of the cell before.
        for (u32 stage = 0; stage < 3 && k % 4 == 0; ++stage) {
            glActiveTexture(GL_TEXTURE0 + stage);
            glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_COMBINE);
            const auto color = random_combiner(random, false), alpha = random_combiner(random, true);
            // Alpha fields start at bit 16, except for the operands: three colour operands fill 12
            // bits and alpha follows directly. Operands 0x213 and 0x101 give 0x101213.
            const u32 words[] = {color[0] | alpha[0] << 16, color[1] | alpha[1] << 12,
                                 color[2] | alpha[2] << 16, random.word(), color[3] | alpha[3] << 16};
            glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, unpack_color_register(words[3]).data());
            // OpenGL's units 0, 1 and 2 stand against entries 0, 2 and 4 of our stages. The
            // pictures can agree only while the stages between pass their input on.
            std::copy_n(words, std::size(words), &registers[reg::combiner_stage[2 * stage]]);
        }
        draw_both(cell(k));
    }
    check_pictures("combiners", 1);
}

TEST_CASE_FIXTURE(MesaScene, "blending agrees with Mesa") {
    draw_texels_only(*this);
    glEnable(GL_BLEND);
    registers[reg::color_operation] = 1 << 8;
    for (u32 k = 0; k < cells; ++k) {
        if (k % 4 == 0) {
            // In the order of glBlendFuncSeparate: source and destination for colour, then for
            // alpha. Destinations stop at 13 to leave out GL_SRC_ALPHA_SATURATE.
            const u32 factors[] = {k / 4 % 15, random.below(14), random.below(15), k / 4 % 14};
            const u32 equations[] = {random.pick<u32>({0, 0, 1, 2, 3, 4}),
                                     random.pick<u32>({0, 0, 1, 2, 3, 4})};
            // Factors 6, 7, 1, 0 with both equations 0 give 0x01760000.
            registers[reg::blend_function] = factors[3] << 28 | factors[2] << 24 | factors[1] << 20 |
                                             factors[0] << 16 | equations[1] << 8 | equations[0];
            glBlendFuncSeparate(blend_factors[factors[0]], blend_factors[factors[1]],
                                blend_factors[factors[2]], blend_factors[factors[3]]);
            glBlendEquationSeparate(blend_equations[equations[0]], blend_equations[equations[1]]);
        }
        // The inner assignment stores the random word and passes the same word on, so both sides
        // get one colour.
        const auto [red, green, blue, alpha] =
            unpack_color_register(registers[reg::blend_color] = random.word());
        glBlendColor(red, green, blue, alpha);
        draw_both(cell(k));
    }
    check_pictures("blending");
}

TEST_CASE_FIXTURE(MesaScene, "logic operations, write masks and the alpha test agree with Mesa") {
    draw_texels_only(*this);
    glEnable(GL_COLOR_LOGIC_OP);
    glEnable(GL_ALPHA_TEST);
    for (u32 k = 0; k < cells; ++k) {
        // Settings below 16 try the logic operations alone. After that the write mask varies too,
        // and because 7 is odd, sixteen settings in a row meet all sixteen masks: 16 gives 0, 17
        // gives 7.
        const u32 setting = k / 4, mask = setting < 16 ? 15 : setting * 7 % 16;
        // Function 1 always passes, so the alpha test can drop fragments only from setting 32 on.
        const u32 function = setting < 32 ? 1 : setting % 8, reference = random.below(256);
        registers[reg::logic_op] = setting % 16;
        registers[reg::depth_color_mask] = mask << 8;
        registers[reg::alpha_test] = reference << 8 | function << 4 | 1;
        glLogicOp(logic_ops[setting % 16]);
        glColorMask(bit(mask, 0), bit(mask, 1), bit(mask, 2), bit(mask, 3));
        glAlphaFunc(compare_functions[function], reference / 255.0f);
        draw_both(cell(k));
    }
    check_pictures("logic", 0);
}

TEST_CASE_FIXTURE(MesaScene, "stencil tests and actions agree with Mesa") {
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_STENCIL_TEST);
    // Depth function 4 is GL_LESS, OpenGL's default, which is why glDepthFunc is not called here.
    registers[reg::depth_color_mask] = 0x1F41;
    for (u32 round = 0; round < 48; ++round) {
        // Both picks set bit 0, which keeps the stencil test on. The second also fills the write
        // mask in bits 8 to 15 and the compare mask in bits 24 to 31, as random masks alone would
        // seldom let a whole value through.
        const u32 test = registers[reg::stencil_test] = random.word() | random.pick<u32>({1, 0xFF00FF01});
        const u32 actions = registers[reg::stencil_actions] = random.word();
        glStencilFunc(compare_functions[bits(test, 4, 3)], bits(test, 16, 8), test >> 24);
        glStencilMask(bits(test, 8, 8));
        glStencilOp(stencil_actions[bits(actions, 0, 3)], stencil_actions[bits(actions, 4, 3)],
                    stencil_actions[bits(actions, 8, 3)]);
        draw_both(random.triangles(6, 0.6f));
    }
    check_pictures("stencil", 1);

    // One byte for each pixel and no room for padding, so with OpenGL's default row alignment the
    // width has to be a multiple of 4.
    std::vector<u8> stencil(width * height);
    glReadPixels(0, 0, width, height, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, stencil.data());
    // Our stencil value is the top byte of the depth word.
    u32 differing = 0;
    for (u32 k = 0; k < stencil.size(); ++k)
        differing += stencil[k] != depth_word(k % width, k / width) >> 24;
    CHECK(differing < stencil.size() / 1000);
}

TEST_CASE_FIXTURE(MesaScene, "lighting and fog agree with their formulas in a shader of Mesa's") {
    // The light of `set_light`, and a red lamp at (0.5, 0, 1) that fades with distance; a rim in alpha.
    use_fragment_shader(R"(
        void main() {
            vec4 q = normalize(gl_TexCoord[6]);
            vec3 normal = vec3(2.0 * (q.x * q.z + q.w * q.y), 2.0 * (q.y * q.z - q.w * q.x), 1.0 - 2.0 * dot(q.xy, q.xy));
            vec3 eye = normalize(gl_TexCoord[7].xyz), sun = normalize(vec3(1, 1, 2));
            vec3 lamp = vec3(0.5, 0, 1) + gl_TexCoord[7].xyz;
            vec3 diffuse = vec3(0.2, 0.4, 0.6) * max(dot(normal, sun), 0.0);
            diffuse.r += abs(dot(normal, normalize(lamp))) * exp(-min(length(lamp) / 4.0, 1.0));
            float highlight = pow(max(dot(normal, normalize(sun + eye)), 0.0), 20.0);
            vec3 colour = min(diffuse * gl_Color.rgb + highlight, 1.0);
            float clearness = 1.0 - gl_FragCoord.z * gl_FragCoord.z / 2.0;
            gl_FragColor = vec4(mix(vec3(0, 0.2, 0), colour, clearness), 1.0 - abs(dot(normal, eye)));
        })");
    set_light(20);
    // 255 << 20 is full red, and 0x3800 and 0x3C00 are the half floats 0.5 and 1, the x and z of
    // the lamp in the shader.
    const u32 lamp[] = {0, 0, 255 << 20, 0, 0x3800, 0x3C00, 0, 0, 0, 2, 0, 0x3D000};
    std::copy_n(lamp, std::size(lamp), &registers[reg::light + 16 * 3]);
    // Ten bits for each channel with red on top: 51, 102 and 153 out of 255 are the shader's 0.2,
    // 0.4 and 0.6.
    registers[reg::light + 2] = 51 << 20 | 102 << 10 | 153;
    // The register holds the number of lights less one. The permutation then names light 0 and
    // light 3, four bits each.
    registers[reg::light_count] = 1;
    registers[reg::light_permutation] = 0x30;
    registers[reg::lighting_config0] = 6 << 4 | 1 << 2;
    registers[reg::lighting_config1] &= ~(1u << 19 | 1 << (24 + 3));
    registers[reg::lighting_lut_input] = static_cast<u32>(LutInput::normal_view) << 12;
    // The table covers 0..1, which is why the shader limits the scaled distance to 1.
    fill_table(gpu.lighting_luts.tables[lighting_table::distance + 3], [](f32 x) { return std::exp(-x); });
    fill_table(gpu.lighting_luts.tables[lighting_table::fresnel], [](f32 x) { return 1 - x; });
    // Sources 1, 0 and 2 from the lowest digit up: diffuse light times vertex colour plus
    // highlight, as in the shader. The next stage keeps that colour and takes its alpha, the rim,
    // from source 1.
    set_stage(0, CombinerOperation::multiply_add, 0x201);
    registers[reg::combiner_stage[1]] = 0x0001000F;
    registers[reg::combiner_update] = 5;
    // Here red is the lowest byte, so this is green 51/255 = 0.2, the fog colour in the shader.
    registers[reg::fog_color] = 51 << 8;
    // The table gives the share of the colour that the fog leaves, the shader's `clearness`.
    fill_table(gpu.fog_lut.entries, [](f32 depth) { return 1 - depth * depth / 2; });
    for (u32 k = 0; k < cells; ++k) {
        std::vector<ShadedVertex> quad = cell(k);
        // OpenGL does not know that q and -q are the same.
        for (ShadedVertex& vertex : quad) vertex.quaternion[3] += 4;
        draw_both(quad);
    }
    // The diffuse colour, the highlight, their sum and the fogged result are each cut to 8 bits.
    check_pictures("lighting", 3);
}
