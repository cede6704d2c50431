#include "vertices.h"

#include <fmt/format.h>

#include "../timing.h"
#include "base/work_pool.h"
#include "gpu/command/register_writes.h"
#include "gpu/shader/batch.h"
#include "gpu/shader/interpreter.h"
#include "gpu/shader/jit/compiled_shader.h"
#include "gpu/vertex/shade_draw.h"
#include "support/fake_renderer.h"
#include "support/raster_scene.h"
#include "support/shader_assembler.h"

using namespace gpu;

namespace {

/// A large draw, which still fits into the processor's caches.
constexpr size_t vertex_count = 4096;

/// The matrix in the uniforms from `first` on, times a vector.
std::string transform(std::string_view to, u32 first, std::string_view from, std::string_view relative = "") {
    std::string text;
    for (u32 row = 0; row < 4; ++row)
        text += fmt::format("Dp4 {}.{} c{}{} {};", to, "xyzw"[row], first + row, relative, from);
    return text;
}

std::string normalize(std::string_view vector) {
    return fmt::format("Dp3 r15.x {0} {0}; Rsq r15.x r15.x; Mul {0} {0} r15.x;", vector);
}

/// 60 instructions that light the position in r0 with five lamps.
std::string lit_program() {
    std::string text =
        transform("r1", 0, "r0") + transform("o0", 4, "r1") + transform("r2", 8, "v1") + normalize("r2");
    for (u32 lamp = 0; lamp < 5; ++lamp)
        text += fmt::format("Add r3 c{} -r1; {} Dp3 r4.x r2 r3; Max r4.x c12.x r4.x; Mad r5 r4.x c{} r5;"
                            "Min r5 c12.x r5;",
                            16 + lamp, normalize("r3"), 24 + lamp);
    return text + "Mul o1 r5 v2; Mov o2 v3; Mov o3 -r1; Mov o4 r2; End";
}

/// Makes a square of two triangles around each point, as for a particle.
std::string sprite_program() {
    std::string text = transform("r0", 0, "v0") + "Mov o1 v1;";
    for (u32 corner = 0; corner < 4; ++corner)
        text += fmt::format("Mad r1 v2.x c{0} r0; {1} Mov o2 c{0}.zw; SetEmit {2} {3}; Emit;", 8 + corner,
                            transform("o0", 4, "r1"), corner % 3, corner < 2 ? "" : "primitive");
    return text + "End";
}

enum class Stage { vertex, geometry };

/// The interpreter, with the same two functions as the other executors.
struct Interpreter {
    void shade_vertices(std::span<const InputRecord> inputs, const OutputSink& sink) {
        for (const InputRecord& input : inputs) {
            state.inputs = input;
            run_interpreter(unit, state);
            sink({&state.outputs, 1});
        }
    }

    void run_geometry(std::span<const InputRecord> inputs, std::vector<EmittedTriangles>& triangles) {
        for (const InputRecord& input : inputs) {
            EmitBuffer emit;
            state.inputs = input;
            run_interpreter(unit, state, &emit);
            triangles.push_back(std::move(emit.triangles));
        }
    }

    const ShaderUnit& unit;
    InterpreterState state;
};

/// Calls the executor as a draw does: with all vertices at once, but with few of a geometry program's inputs
/// at a time.
f64 microseconds_on(auto make_executor, Stage stage, std::span<const InputRecord> inputs) {
    return microseconds_of([&] {
        if (stage == Stage::vertex) return make_executor().shade_vertices(inputs, [](auto) {});
        for (size_t first = 0; first < inputs.size(); first += 8) {
            std::vector<EmittedTriangles> triangles;
            triangles.reserve(8);
            make_executor().run_geometry(inputs.subspan(first, 8), triangles);
        }
    });
}

void measure(const char* name, const std::string& text, Stage stage = Stage::vertex) {
    SceneRandom random(1);
    const auto fill = [&](std::span<Vec4> vectors) {
        for (Vec4& vector : vectors)
            for (f32& value : vector) value = random.between(0, 8);
    };
    ShaderUnit unit = unit_with_program(assemble_shader(text));
    const ProgramInfo& program = *unit.program_info;
    std::vector<InputRecord> inputs(vertex_count);
    fill(unit.float_uniforms);
    unit.int_uniforms = {0x010004};
    unit.bool_uniforms = 0x5555;
    for (InputRecord& input : inputs) fill(input);

    const f64 interpreted = microseconds_on([&] { return Interpreter{unit}; }, stage, inputs);
    const auto print = [&](f64 microseconds) {
        fmt::print("{:>8.1f} {:>6.1f}x", vertex_count / microseconds, interpreted / microseconds);
    };
    fmt::print("{:<28}{:>7.1f}", name, vertex_count / interpreted);
    for (const BatchKernel kernel : {batch_kernel_sse2, best_batch_kernel()})
        print(microseconds_on([&] { return BatchShader(unit, kernel); }, stage, inputs));
    for (const CompileMode mode : {CompileMode::quick, CompileMode::full}) {
        if (const auto compiled = compile_program(program, 0, mode))
            print(microseconds_on([&] { return CompiledShader(unit, *compiled); }, stage, inputs));
    }
    if (stage == Stage::vertex)
        print(microseconds_of([&] { shade_draw_vertices({}, {unit, unit, inputs}); }));
    fmt::print("\n");
}

/// Uses a renderer that does not shade, and takes no time to draw. Only the draws of a command list are
/// shaded ahead.
void measure_shading_ahead(u32 draws, u32 vertices_each) {
    RasterScene scene(64, 64);
    FakeRenderer& renderer = FakeRenderer::install(scene.gpu);
    scene.start_list(SceneRandom(1).triangles(vertices_each / 3, 0.1f))
        .upload_program(reg::vertex_unit, assemble_shader("Mov r0 v0;" + lit_program()))
        .write(reg::vertex_count, vertices_each)
        .run(scene.gpu, scene.view);
    for (u32 row = 0; row < 12; ++row) scene.gpu.vertex_unit.float_uniforms[row][row % 4] = 1;
    CommandListBuilder list;
    for (u32 k = 0; k < draws; ++k) list.write(reg::draw_arrays, 1);

    const f64 in_turn = microseconds_of([&] {
        renderer.calls.clear();
        // The same hook is set while a command list runs.
        scene.view.before_read = [&](GuestRange range) {
            write_back_region(scene.gpu, scene.view, range.address, range.size);
        };
        for (u32 k = 0; k < draws; ++k) write_register(scene.gpu, scene.view, reg::draw_arrays, 1);
        scene.view.before_read = nullptr;
    });
    const f64 ahead = microseconds_of([&] {
        renderer.calls.clear();
        list.run(scene.gpu, scene.view);
    });
    const f64 total = draws * vertices_each;
    fmt::print("{:<28}{:>7.1f}{:>8.1f} {:>6.1f}x\n", fmt::format("{} draws of {}", draws, vertices_each),
               total / in_turn, total / ahead, in_turn / ahead);
}

} // namespace

void bench_vertices() {
    fmt::print("{:<28}{:>7}{:>16}{:>16}{:>16}{:>16}{:>10} cores\n", "million vertices a second", "plain",
               "batch, SSE2", "batch, widest", "quick code", "full code",
               base::WorkPool::shared().workers() + 1);
    measure("transform only", transform("o0", 0, "v0") + "Mov o1 v1; End");
    measure("five lamps", "Mov r0 v0;" + lit_program());
    measure("and two bones", "Mova a0.xy v4;" + transform("r6", 32, "v0", "[a0.x]") +
                                 transform("r7", 32, "v0", "[a0.y]") + "Mul r0 r6 v4; Mad r0 r7 v4 r0;" +
                                 lit_program());
    measure("lanes that part ways",
            "Cmp lt lt v0 v1; IfC x else end; Mov r0 v0; else: Mov r0 v1; end: " + lit_program());
    measure("lamps in a loop",
            transform("o0", 0, "v0") + "Loop i0 end; Add r3 c16[aL] -v0;" + normalize("r3") +
                "IfU b0 else lit; Dp3 r4.x v1 r3; else: Mov r4.x c12; lit: Mad r5 r4.x c24[aL] r5;"
                "end: Mov o1 r5; End");
    measure("geometry: sprites", sprite_program(), Stage::geometry);

    fmt::print("\n{:<28}{:>7}{:>16}\n", "million vertices a second", "in turn", "shaded ahead");
    measure_shading_ahead(300, 66);
    measure_shading_ahead(100, 600);
    measure_shading_ahead(10, 6000);
    fmt::print("\n");
}
