#include "gpu.h"

enum {
    REG_CULLING = 0x040,
    REG_VIEWPORT_HALF_WIDTH = 0x041,
    REG_VIEWPORT_HALF_HEIGHT = 0x043,
    REG_DEPTH_SCALE = 0x04D,
    REG_OUTPUT_COUNT = 0x04F,
    REG_OUTPUT_MAP = 0x050,
    REG_DEPTH_MAP = 0x06D,
    REG_TEXTURES_ON = 0x080,
    REG_LIGHTING_ON = 0x08F,
    REG_COLOR_OPERATION = 0x100,
    REG_BLEND_FUNCTION = 0x101,
    REG_DEPTH_COLOR_MASK = 0x107,
    REG_COLOR_WRITES = 0x113,
    REG_DEPTH_WRITES = 0x115,
    REG_DEPTH_FORMAT = 0x116,
    REG_DEPTH_ADDRESS = 0x11C,
    REG_COLOR_ADDRESS = 0x11D,
    REG_TARGET_SIZE = 0x11E,
    REG_LIGHTS = 0x140,
    REG_AMBIENT = 0x1C0,
    REG_LIGHT_COUNT = 0x1C2,
    REG_LIGHTING_CONFIG = 0x1C3,
    REG_LIGHTING_PARTS_OFF = 0x1C4,
    REG_LIGHTING_TABLE_INDEX = 0x1C5,
    REG_LIGHTING_TABLE_DATA = 0x1C8,
    REG_LIGHT_ORDER = 0x1D9,
    REG_ATTRIBUTE_BASE = 0x200,
    REG_INDEX_BUFFER = 0x227,
    REG_VERTEX_COUNT = 0x228,
    REG_DRAW_ARRAYS = 0x22E,
    REG_DRAW_ELEMENTS = 0x22F,
    REG_INPUT_COUNT = 0x2B9,
    REG_INPUT_ORDER = 0x2BB,
    REG_OUTPUT_MASK = 0x2BD,
    REG_UNIFORM_INDEX = 0x2C0,
    REG_PROGRAM_INDEX = 0x2CB,
    REG_DESCRIPTOR_INDEX = 0x2D5,
};

enum { LIST_CAPACITY = 8192, MAX_COMMAND_VALUES = 256 };
enum { IN_ORDER = 0x76543210, OPAQUE_BLACK = 0x000000FF };

static u32* list;
static u32 list_length;

static void add_command(u32 id, const u32* values, u32 count, bool consecutive) {
    if (!list) list = allocate_linear(LIST_CAPACITY * sizeof(u32));
    if (list_length + count + 2 > LIST_CAPACITY) gpu_submit();
    u32* const command = list + list_length;
    command[0] = values[0];
    command[1] = (u32)consecutive << 31 | (count - 1) << 20 | 0xF << 16 | id;
    for (u32 i = 1; i < count; ++i) command[1 + i] = values[i];
    list_length += (count + 2) & ~1u;
}

/// Writes the values to consecutive registers, from `id` on.
#define WRITE_FROM(id, ...)                                                                                  \
    add_command(id, (const u32[]){__VA_ARGS__}, COUNT_OF(((u32[]){__VA_ARGS__})), true)

/// Writes all the values to one register.
static void stream(u32 id, const u32* values, u32 count) {
    for (u32 done = 0; done < count; done += MAX_COMMAND_VALUES)
        add_command(id, values + done, count - done < MAX_COMMAND_VALUES ? count - done : MAX_COMMAND_VALUES,
                    false);
}

static u32 bits_of(float value) {
    u32 bits;
    __builtin_memcpy(&bits, &value, sizeof bits);
    return bits;
}

/// The value in one of the GPU's short formats. What is too small for the format becomes 0.
static u32 short_float(float value, u32 exponent_bits, u32 mantissa_bits) {
    const u32 bits = bits_of(value);
    const i32 exponent = (i32)(bits >> 23 & 0xFF) - 128 + (1 << (exponent_bits - 1));
    if (exponent <= 0) return 0;
    return ((bits >> 31) << exponent_bits | exponent) << mantissa_bits |
           (bits & 0x7FFFFF) >> (23 - mantissa_bits);
}

static u32 float24(float value) {
    return short_float(value, 7, 16);
}

static u32 float16(float value) {
    return short_float(value, 5, 10);
}

void gpu_write(u32 id, u32 value) {
    add_command(id, &value, 1, false);
}

void gpu_submit(void) {
    if (list_length != 0) gsp_run_list(list, list_length * sizeof(u32));
    list_length = 0;
}

static u32 color_size(const RenderTarget* target) {
    return 4 * target->width * target->height;
}

static u32 depth_size(const RenderTarget* target) {
    return 2 * target->width * target->height;
}

RenderTarget create_render_target(Screen screen) {
    const u32 columns = screen == SCREEN_TOP ? TOP_SCREEN_WIDTH : BOTTOM_SCREEN_WIDTH;
    RenderTarget target = {.screen = screen, .width = 2 * SCREEN_HEIGHT, .height = 2 * columns};
    target.color = allocate_vram(color_size(&target));
    target.depth = allocate_vram(depth_size(&target));
    for (u32 i = 0; i < 2; ++i) target.framebuffers[i] = allocate_linear(3 * SCREEN_HEIGHT * columns);
    return target;
}

void gpu_begin(const RenderTarget* target) {
    enum {
        DEPTH_16_BITS = 0,
        ALL_CHANNELS = 0xF,
        Y_UP = 1 << 24,
        BLENDING = 1 << 8,
        BY_SOURCE_ALPHA = 0x76760000
    };
    gpu_submit();
    if (target->background)
        gsp_copy(target->color, target->background, color_size(target));
    else
        gsp_fill(target->color, color_size(target), OPAQUE_BLACK);
    gsp_fill(target->depth, depth_size(target), 0);

    gpu_write(REG_COLOR_ADDRESS, physical_address(target->color) / 8);
    gpu_write(REG_DEPTH_ADDRESS, physical_address(target->depth) / 8);
    gpu_write(REG_DEPTH_FORMAT, DEPTH_16_BITS);
    gpu_write(REG_TARGET_SIZE, Y_UP | (target->height - 1) << 12 | target->width);
    gpu_write(REG_COLOR_WRITES, ALL_CHANNELS);
    gpu_write(REG_DEPTH_WRITES, 1);
    gpu_write(REG_VIEWPORT_HALF_WIDTH, float24(target->width / 2));
    gpu_write(REG_VIEWPORT_HALF_HEIGHT, float24(target->height / 2));
    gpu_write(REG_DEPTH_SCALE, float24(-1));
    gpu_write(REG_DEPTH_MAP, 1);
    gpu_write(REG_COLOR_OPERATION, BLENDING);
    gpu_write(REG_BLEND_FUNCTION, BY_SOURCE_ALPHA);
}

void gpu_keep_as_background(RenderTarget* target) {
    gpu_submit();
    if (!target->background) target->background = allocate_linear(color_size(target));
    gsp_copy(target->background, target->color, color_size(target));
}

void gpu_present(RenderTarget* target) {
    void* const framebuffer = target->framebuffers[target->frames++ % 2];
    gpu_submit();
    gsp_display_transfer(framebuffer, target->color, target->width, target->height,
                         TRANSFER_FORMATS(PIXELS_RGBA8, PIXELS_RGB8) | TRANSFER_HALVE_BOTH_WAYS);
    gsp_show(target->screen, framebuffer, PIXELS_RGB8);
}

void gpu_set_program(const GpuProgram* program) {
    gpu_write(REG_PROGRAM_INDEX, 0);
    stream(REG_PROGRAM_INDEX + 1, program->words, program->word_count);
    gpu_write(REG_DESCRIPTOR_INDEX, 0);
    stream(REG_DESCRIPTOR_INDEX + 1, program->descriptors, program->descriptor_count);
    gpu_write(REG_OUTPUT_MASK, (1u << program->output_count) - 1);
    gpu_write(REG_OUTPUT_COUNT, program->output_count);
    add_command(REG_OUTPUT_MAP, program->outputs, program->output_count, true);
}

void gpu_set_uniforms(u32 first, const Vec4* values, u32 count) {
    const u32 full_floats = 1u << 31;
    gpu_write(REG_UNIFORM_INDEX, full_floats | first);
    for (const Vec4* v = values; v < values + count; ++v)
        WRITE_FROM(REG_UNIFORM_INDEX + 1, bits_of(v->w), bits_of(v->z), bits_of(v->y), bits_of(v->x));
}

void gpu_draw_triangles(const void* vertices, u32 attributes, const u16* indices, u32 count) {
    const u32 all_four_floats = ~0u, wide_indices = 1u << 31;
    const u32 base = physical_address(vertices) & ~7u;
    WRITE_FROM(REG_ATTRIBUTE_BASE, base / 8, all_four_floats, 0, physical_address(vertices) - base, IN_ORDER,
               attributes << 28 | attributes * sizeof(Vec4) << 16);
    gpu_write(REG_INPUT_COUNT, attributes - 1);
    gpu_write(REG_INPUT_ORDER, IN_ORDER);
    gpu_write(REG_VERTEX_COUNT, count);
    if (indices) gpu_write(REG_INDEX_BUFFER, wide_indices | (physical_address(indices) - base));
    gpu_write(indices ? REG_DRAW_ELEMENTS : REG_DRAW_ARRAYS, 1);
}

void gpu_set_culling(Culling culling) {
    gpu_write(REG_CULLING, culling);
}

void gpu_set_depth_test(bool on) {
    enum { WRITE_COLOR = 0xF00, WRITE_DEPTH = 0x1000, TEST_GREATER = 0x61 };
    gpu_write(REG_DEPTH_COLOR_MASK, WRITE_COLOR | (on ? WRITE_DEPTH | TEST_GREATER : 0));
}

void gpu_set_texture(u32 unit, const void* texels, u32 size) {
    enum { FILTERED = 6, REPEATING = 0x2200 };
    static const u16 size_registers[] = {0x082, 0x092};
    static u32 units_on;
    units_on = (units_on & ~(1u << unit)) | (u32)(texels != NULL) << unit;
    gpu_write(REG_TEXTURES_ON, units_on);
    if (texels)
        WRITE_FROM(size_registers[unit], size << 16 | size, FILTERED | REPEATING, 0,
                   physical_address(texels) / 8);
}

void gpu_set_combiners(const CombinerStage* stages, u32 count) {
    enum { ALPHA_OF_THIRD = 0x200 };
    static const u16 registers[] = {0x0C0, 0x0C8, 0x0D0, 0x0D8, 0x0F0, 0x0F8};
    for (u32 i = 0; i < COUNT_OF(registers); ++i) {
        const CombinerStage stage = i < count ? stages[i] : (CombinerStage){.a = SOURCE_PREVIOUS};
        WRITE_FROM(registers[i], SOURCE_PREVIOUS << 16 | stage.c << 8 | stage.b << 4 | stage.a,
                   stage.operation == COMBINE_MIX ? ALPHA_OF_THIRD : 0, stage.operation);
    }
}

static u32 light_color(u32 color) {
    return (color >> 16) << 20 | (color >> 8 & 0xFF) << 10 | (color & 0xFF);
}

void gpu_set_lights(const Light* lights, u32 count, u32 ambient) {
    enum { DIRECTIONAL = 1, HIGHLIGHT_TABLE = 1 << 16 };
    enum { NORMAL_MAP = 1 << 28, IN_UNIT_1 = 1 << 22, NO_HIGHLIGHTS_FROM_BEHIND = 1 << 27 };
    for (u32 i = 0; i < count; ++i) {
        const Vec4 to = lights[i].direction;
        WRITE_FROM(REG_LIGHTS + 16 * i, light_color(lights[i].specular), 0, light_color(lights[i].diffuse), 0,
                   float16(to.y) << 16 | float16(to.x), float16(to.z), 0, 0, 0, DIRECTIONAL);
    }
    gpu_write(REG_LIGHTING_ON, 1);
    gpu_write(REG_AMBIENT, light_color(ambient));
    gpu_write(REG_LIGHT_COUNT, count - 1);
    gpu_write(REG_LIGHT_ORDER, IN_ORDER);
    gpu_write(REG_LIGHTING_CONFIG, NORMAL_MAP | IN_UNIT_1 | NO_HIGHLIGHTS_FROM_BEHIND);
    gpu_write(REG_LIGHTING_PARTS_OFF, ~HIGHLIGHT_TABLE);
}

static float highlight_at(u32 entry, u32 squarings) {
    float value = entry / 256.0f;
    while (squarings--) value *= value;
    return value;
}

void gpu_set_highlight(u32 squarings) {
    u32 table[256];
    for (u32 i = 0; i < COUNT_OF(table); ++i) {
        const float here = highlight_at(i, squarings), step = highlight_at(i + 1, squarings) - here;
        table[i] = (u32)(step * 2047) << 12 | (u32)(here * 4095);
    }
    gpu_write(REG_LIGHTING_TABLE_INDEX, 0);
    stream(REG_LIGHTING_TABLE_DATA, table, COUNT_OF(table));
}
