#include "cube.h"

#include "geometry.h"
#include "gpu_shader.h"
#include "inlay.h"

const u32 face_colors[FACE_COUNT] = {0xF0544F, 0x1FA9B8, 0xF5A623, 0x7C5CE0, 0x3F7FE8, 0x35B276};

typedef struct {
    Vec4 position, quaternion, texture_coordinates, color;
} Vertex;

/// A face is a grid: one large square, and three narrow rows around it that curve half-way round the edge.
enum {
    CURVE_ROWS = 3,
    GRID_LINES = 2 * (CURVE_ROWS + 1),
    GRID_SQUARES = (GRID_LINES - 1) * (GRID_LINES - 1)
};
enum { INDEX_COUNT = FACE_COUNT * GRID_SQUARES * 6 };

static const float edge_radius = 0.16f;
static const float eye_distance = 7.4f, eye_height = 0.42f, floor_height = -1.62f;

static struct {
    Vertex vertices[FACE_COUNT][GRID_LINES][GRID_LINES];
    u16 indices[INDEX_COUNT];
} * mesh;

static Inlay inlay;

enum { PROJECTION = 0, PLACEMENT = 4, ATTITUDE = 8, OPACITY = 12 };

static const u32 words[] = {
    TRANSFORM(TEMPORARY(0), PLACEMENT, INPUT(0)),
    TRANSFORM(OUTPUT(0), PROJECTION, TEMPORARY(0)),
    TRANSFORM(OUTPUT(1), ATTITUDE, INPUT(1)),
    MOVE(OUTPUT(2), INPUT(2), TO_ALL),
    MOVE(OUTPUT(3), INPUT(3), TO_ALL),
    DOT(OUTPUT(3), UNIFORM(OPACITY), TEMPORARY(0), TO_W),
    MOVE(OUTPUT(4), TEMPORARY(0), NEGATED),
    END,
};
static const u32 descriptors[] = {COMMON_DESCRIPTORS};
static const u32 outputs[] = {OUTPUT_POSITION, OUTPUT_QUATERNION, OUTPUT_TEXTURE_COORDINATES, OUTPUT_COLOR,
                              OUTPUT_VIEW};
static const GpuProgram program = {words,   descriptors,      COUNT_OF(words), COUNT_OF(descriptors),
                                   outputs, COUNT_OF(outputs)};

static const CombinerStage surface[] = {
    {COMBINE_MIX, SOURCE_TEXTURE0, SOURCE_VERTEX, SOURCE_TEXTURE0},
    {COMBINE_MULTIPLY_ADD, SOURCE_PREVIOUS, SOURCE_DIFFUSE, SOURCE_SPECULAR},
};

static const Light lights[] = {
    {.direction = {-0.45f, 0.45f, 0.9f, 0}, .diffuse = 0xC8BCA4, .specular = 0x787064},
    {.direction = {1, -0.35f, 0.45f, 0}, .diffuse = 0x70748C, .specular = 0x5070A8},
};
static const u32 ambient_light = 0x484858;

/// The rotation that takes a face from looking along z to its place.
static Vec4 face_rotation(u32 face) {
    return face < 4 ? rotation(0, 1, 0, face / 4.0f) : rotation(1, 0, 0, face == 4 ? -0.25f : 0.25f);
}

/// How far past the flat square a grid line lies, from -1 to 1; its sign says on which side.
static float overhang(u32 line) {
    return line <= CURVE_ROWS ? (float)line / CURVE_ROWS - 1 : (float)(line - CURVE_ROWS - 1) / CURVE_ROWS;
}

static Vertex grid_vertex(u32 face, u32 column, u32 row) {
    const float flat = 1 - edge_radius;
    const float x = column <= CURVE_ROWS ? -flat : flat, y = row <= CURVE_ROWS ? -flat : flat;
    const Vec4 normal = normalized((Vec4){overhang(column), overhang(row), 1, 0});
    const Vec4 position = {x + edge_radius * normal.x, y + edge_radius * normal.y,
                           flat + edge_radius * normal.z, 1};
    const Vec4 tilt = normalized((Vec4){-normal.y, normal.x, 0, 1 + normal.z});
    const float u = (x + edge_radius * overhang(column) + 1) / 2,
                v = (y + edge_radius * overhang(row) + 1) / 2;
    return (Vertex){rotated(face_rotation(face), position),
                    combined(face_rotation(face), tilt),
                    {u, v, u, v},
                    color_vector(face_colors[face], 1)};
}

void create_cube(void) {
    static const u16 square[] = {0, 1, GRID_LINES + 1, 0, GRID_LINES + 1, GRID_LINES};
    mesh = allocate_linear(sizeof *mesh);
    u16* index = mesh->indices;
    u16 number = 0;
    for (u32 face = 0; face < FACE_COUNT; ++face) {
        for (u32 row = 0; row < GRID_LINES; ++row) {
            for (u32 column = 0; column < GRID_LINES; ++column, ++number) {
                mesh->vertices[face][row][column] = grid_vertex(face, column, row);
                if (row == GRID_LINES - 1 || column == GRID_LINES - 1) continue;
                for (u32 i = 0; i < COUNT_OF(square); ++i) *index++ = number + square[i];
            }
        }
    }
    inlay = create_inlay();
    gpu_set_lights(lights, COUNT_OF(lights), ambient_light);
    gpu_set_highlight(6);
}

/// Also turns the picture by a quarter, as the framebuffer wants it.
static void set_projection(void) {
    const float zoom = 3.35f, aspect = (float)TOP_SCREEN_WIDTH / SCREEN_HEIGHT, near = 1, far = 20;
    const float depth = near / (far - near), horizon = 0.33f;
    const Vec4 rows[] = {
        {0, zoom, -horizon, 0}, {-zoom / aspect, 0, 0, 0}, {0, 0, -depth, -depth * far}, {0, 0, -1, 0}};
    gpu_set_uniforms(PROJECTION, rows, COUNT_OF(rows));
}

/// With `up` -1 the cube is upside down.
static void draw_at(Vec4 attitude, float height, float up, Vec4 opacity) {
    const Vec4 x = rotated(attitude, (Vec4){1, 0, 0, 0}), y = rotated(attitude, (Vec4){0, 1, 0, 0});
    const Vec4 z = rotated(attitude, (Vec4){0, 0, 1, 0});
    const Vec4 rows[] = {{x.x, y.x, z.x, 0},
                         {up * x.y, up * y.y, up * z.y, height - eye_height},
                         {x.z, y.z, z.z, -eye_distance},
                         {0, 0, 0, 1}};
    gpu_set_uniforms(PLACEMENT, rows, COUNT_OF(rows));
    gpu_set_uniforms(OPACITY, &opacity, 1);
    gpu_set_culling(up > 0 ? CULL_CLOCKWISE : CULL_ANTICLOCKWISE);
    gpu_draw_triangles(mesh->vertices, sizeof(Vertex) / sizeof(Vec4), mesh->indices, INDEX_COUNT);
}

void draw_cube(Vec4 attitude, float height) {
    // The matrix that multiplies a vertex's quaternion by the cube's.
    const Vec4 q = attitude;
    const Vec4 product[] = {
        {q.w, -q.z, q.y, q.x}, {q.z, q.w, -q.x, q.y}, {-q.y, q.x, q.w, q.z}, {-q.x, -q.y, -q.z, q.w}};

    gpu_set_program(&program);
    set_projection();
    gpu_set_uniforms(ATTITUDE, product, COUNT_OF(product));
    gpu_set_texture(0, inlay.colors, INLAY_SIZE);
    gpu_set_texture(1, inlay.normals, INLAY_SIZE);
    gpu_set_combiners(surface, COUNT_OF(surface));
    gpu_set_depth_test(true);

    // The mirror image fades with its depth under the floor.
    const float strength = 0.34f, fading = 0.3f;
    draw_at(attitude, 2 * floor_height - height, -1,
            (Vec4){0, fading, 0, strength - fading * (floor_height - eye_height)});
    draw_at(attitude, height, 1, (Vec4){0, 0, 0, 1});
}

float face_towards_eye(u32 face, Vec4 attitude) {
    return rotated(combined(attitude, face_rotation(face)), (Vec4){0, 0, 1, 0}).z;
}
