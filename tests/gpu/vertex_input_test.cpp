// What a draw kick hands on, as a renderer that shades by itself gets to see it.
#include <doctest/doctest.h>

#include <random>

#include "gpu/registers.h"
#include "gpu/vertex/workspace.h"
#include "support/bare_gpu.h"
#include "support/fake_renderer.h"
#include "support/log_capture.h"

using namespace memory;
using namespace gpu;

namespace {

using List = CommandListBuilder;
using Words = base::FrameVector<u32>;

constexpr u32 input_count = reg::vertex_unit + reg::unit::input_count;
constexpr u32 permutation = reg::vertex_unit + reg::unit::input_permutation;

struct Kicks : BareGpu {
    Kicks() {
        run(List{}
                .write(reg::viewport_half_width, f32_to_f24(4))
                .write(reg::viewport_half_height, f32_to_f24(4)));
        renderer.shades = true;
        renderer.on_draw = [this](const HardwareDrawInput& input) -> base::Result<void> {
            const auto& vertices = std::get<GpuShadedVertices>(input.vertices);
            const auto* records = std::get_if<std::span<const InputRecord>>(&vertices.inputs);
            if (!records && !takes_raw_buffers) return base::fail("no raw buffers");
            drawn.emplace_back();
            if (records) drawn.back().assign(records->begin(), records->end());
            triangles = vertices.triangles;
            return {};
        };
    }

    /// Vertex n is the one attribute (n, 0, 0, 0).
    List numbered_vertices(u32 address, u32 count) {
        std::vector<Vec4> vertices;
        for (u32 n = 0; n < count; ++n) vertices.push_back({f32(n)});
        put(address, vertices);
        return List{}.use_float_attributes(view.to_physical(address), 1);
    }

    std::vector<f32> numbers_drawn() const {
        std::vector<f32> numbers;
        for (const InputRecord& record : drawn.at(drawn.size() - 1)) numbers.push_back(record[0][0]);
        return numbers;
    }

    FakeRenderer& renderer = FakeRenderer::install(gpu);
    VertexWorkspace& workspace = *gpu.vertex_workspace;
    bool takes_raw_buffers = false;
    std::vector<std::vector<InputRecord>> drawn;
    TriangleIndices triangles;
};

List& draw_elements(List& list, u32 index_word, u32 count) {
    return list.write(reg::index_buffer, index_word)
        .write(reg::vertex_count, count)
        .write(reg::draw_elements, 1);
}

List& send(List& list, const Vec4& attribute) {
    return list.write_from(reg::fixed_attribute_data, pack_f24_vector(attribute));
}

} // namespace

TEST_CASE_FIXTURE(Kicks, "attributes are aligned, padded, widened and sent to their registers") {
    // Buffer 0: three u8, two f32. Buffer 5: an i8, eight bytes of padding, two i16. Attribute 4 is fixed, 5
    // comes from nowhere, and 6 takes the register that 3 would have had.
    put<u32>(heap + 0x100, {0xEE8000FF, 0x3F800000, 0xC0000000});
    put<u32>(heap + 0x200, {0xEEEEEEFE, 0, 0, 0x0005FFFD, 0x7F});
    List list;
    list.write_from(reg::attribute_base, {fcram_base / 8, 0x0106079, 1 << 20, 0x100, 0x10, 0x200C0000});
    list.write_from(reg::attribute_buffer_offset(5), {0x200, 0x63D2, 0x40140000});
    list.write(input_count, 6).write(permutation, 0x3CB392F).write(reg::fixed_attribute_index, 4);
    const LogCapture log(base::LogLevel::trace);
    run(send(list, {5, 6, 7, 8}).draw_arrays(0, 1));

    InputRecord expected{};
    expected[15] = {255, 0, 128, 1};
    expected[2] = {1, -2, 0, 1};
    expected[9] = {-2, 0, 0, 1};
    expected[3] = {127, 0, 0, 1};
    expected[11] = {5, 6, 7, 8};
    expected[12] = {0, 0, 0, 1};
    CHECK(drawn.at(0).at(0) == expected);
    CHECK(gpu.registers[reg::fixed_attribute_index] == 5);
    CHECK(log.has("array draw: 1 vertices from 0x20000000, indexed false, formats 0x0010000000106079, arrays "
                  "[(256, 12, 12), (512, 20, 17)]"));

    // A second draw in that format, with another offset and another fixed value.
    List again;
    again.write(input_count, 4).draw_arrays(0, 1).write(reg::attribute_buffer_offset(0), 0x200);
    run(send(again.write(reg::fixed_attribute_index, 4), {1, 1, 1, 1}).draw_arrays(0, 1));
    CHECK(drawn.at(2).at(0)[3] == Vec4{-3, 5, 0, 1});
    CHECK(drawn.at(2).at(0)[15] == Vec4{254, 238, 238, 1});
    CHECK(drawn.at(2).at(0)[11] == Vec4{1, 1, 1, 1});
    CHECK(workspace.layouts.entries.size() == 2);
}

TEST_CASE_FIXTURE(Kicks, "each vertex that is indexed is fetched once, from any memory") {
    for (const u32 address : {heap, vram_virtual_base, elsewhere}) {
        run(numbered_vertices(address, 16).draw_arrays(10, 3));
        CHECK(numbers_drawn() == std::vector<f32>{10, 11, 12});

        put<u8>(address + 0x800, {5, 3, 5, 7, 3, 0});
        List narrow, wide;
        run(draw_elements(narrow, 0x800, 6));
        CHECK(numbers_drawn() == std::vector<f32>{5, 3, 7, 0});
        CHECK(workspace.remapped == Words{0, 1, 0, 2, 1, 3});

        put<u16>(address + 0x800, {9, 0xFFFF, 9});
        workspace.stamp = 0xFFFFFFFF;
        run(draw_elements(wide, 0x80000800, 3));
        CHECK(numbers_drawn() == std::vector<f32>{9, 0});
    }
    CHECK(gpu.counters.vertices == 3 * (3 + 6 + 3));
}

TEST_CASE_FIXTURE(Kicks, "no vertices and too many draw nothing") {
    run(numbered_vertices(heap, 1).draw_arrays(0, 0).draw_arrays(0, 65537).draw_arrays(0, ~0u));
    CHECK(renderer.main_calls().empty());
    CHECK(gpu.counters.draws == 3);
    CHECK(gpu.counters.vertices == 0);
}

TEST_CASE_FIXTURE(Kicks, "a renderer that shades gets the guest's buffers, unless they are too large") {
    takes_raw_buffers = true;
    put<u16>(heap + 0x800, {300, 7, 9});
    List list = numbered_vertices(heap, 16);
    run(draw_elements(list, 0x80000800, 3));
    CHECK(drawn.at(0).empty());
    CHECK(workspace.raw_buffers == std::vector<GuestRange>{{heap + 7 * 16, 294 * 16}});
    CHECK(workspace.gpu_sources[0].value().stride == 16);
    CHECK(workspace.gpu_template[0] == default_vector);
    CHECK(std::get<BufferIndices>(std::get<PassThroughIndices>(triangles).source).base == 7);

    put<u16>(heap + 0x800, {60000, 7, 9});
    List sparse = List{}.use_float_attributes(fcram_base, 5);
    run(draw_elements(sparse, 0x80000800, 3));
    CHECK(drawn.at(1).size() == 3);
    CHECK(renderer.main_calls().size() == 2);
}

TEST_CASE_FIXTURE(Kicks, "immediate vertices are drawn at the next other write, or at the list's end") {
    List list;
    list.write(reg::immediate_attribute_count, 1)
        .write(permutation, 0x40)
        .write(reg::fixed_attribute_index, 15);
    for (const f32 number : {1, 2, 3}) send(send(list, {number}), {0, -number});
    list.write(reg::cull_mode, 0);
    const LogCapture log(base::LogLevel::trace);
    run(send(send(send(list, {4}), {}), {5}));
    CHECK(log.has("immediate draw: 3 vertices of 2 attributes"));

    REQUIRE(drawn.size() == 2);
    CHECK(drawn[0].size() == 3);
    CHECK(drawn[0].back() == InputRecord{Vec4{3}, {}, {}, {}, Vec4{0, -3}});
    CHECK(numbers_drawn() == std::vector<f32>{4});
    CHECK(gpu.immediate_attribute == 1);
    CHECK(gpu.counters.draws == 2);
    CHECK(gpu.counters.vertices == 4);
}

TEST_CASE_FIXTURE(Kicks,
                  "random formats and addresses stay inside memory, and the cache of layouts stays true") {
    std::mt19937 random(3);
    constexpr u32 bases[] = {vram_base + vram_size - 256, fcram_base + first_model_fcram_size - 256,
                             0x7FFFFF00, 0};
    for (u32 round = 0; round < 400; ++round) {
        std::mt19937 format(random() % 40);
        Words words(0x27);
        for (u32& word : words) word = static_cast<u32>(format());
        words[0] = bases[round % 4] / 8;
        for (u32 buffer = 0; buffer < 12; ++buffer) words[3 + 3 * buffer] = random() % 512;
        List list;
        list.write_from(reg::attribute_base, words)
            .write(input_count, words[1])
            .write_from(permutation, {words[4], words[7]});
        run(round % 3 ? list.draw_arrays(round % 3 == 1 ? 0 : 0xFFFFFFFE, 5)
                      : draw_elements(list, 0x800000F0, 20));

        LayoutCache fresh;
        const VertexLayout& expected = vertex_layout(fresh, gpu.registers, gpu.default_attributes);
        const VertexLayout& cached = vertex_layout(workspace.layouts, gpu.registers, gpu.default_attributes);
        REQUIRE(cached.constant_inputs == expected.constant_inputs);
        REQUIRE(cached.buffers.size() == expected.buffers.size());
    }
    CHECK(drawn.size() == 400);
    CHECK(workspace.layouts.entries.size() == 32);
}
