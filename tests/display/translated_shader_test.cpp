// Vertex programs as GLSL: compiled, validated and run as vertex shaders on lavapipe, against the
// interpreter.
#include <doctest/doctest.h>

#include <cstring>

#include <fmt/ranges.h>

#include "display/vulkan/memory.h"
#include "display/vulkan/spirv.h"
#include "embedded/interpreter_text.h"
#include "embedded/placement_text.h"
#include "gpu/shader/glsl/translate.h"
#include "gpu/shader/interpreter.h"
#include "support/random_programs.h"
#include "support/vulkan.h"

using namespace gpu;
using namespace display;

namespace {

/// As head.glsl declares it.
struct ShadingBytes {
    // shade() copies this object into a buffer byte for byte, so a change of order, type or size
    // has to be made in the GLSL declaration too.
    std::array<Vec4, 96> floats{};
    std::array<std::array<i32, 4>, 4> integers{};
    u32 bools = 0, entry = 0, padding[2]{};
    OutputMapTable semantics{};
    // Depth is z / w times the first number plus the second: z at -w gives -1 * 2 + 10 = 8.
    Vec4 depth_map{2, 10}, viewport{0, 0, 400, 240};
    // An entry has a byte offset, a stride, and a word with the component count from bit 16, the
    // type from bit 8 and a further byte offset below.
    std::array<std::array<u32, 4>, 16> attributes{};
    std::array<Vec4, 16> defaults{};
};

// The results are read by casting the buffer, so this has to match the GLSL struct below: 16
// outputs, then 6 varyings.
struct Shaded {
    OutputRecord outputs;
    Vec4 position, color, texcoords01, texcoord2_and_depth, quaternion, view;
};

/// Runs after the translation's own `main`, and stores all that it made.
constexpr std::string_view storing_main = R"(
struct Shaded { vec4 outputs[16]; vec4 varyings[6]; };
layout(std430, binding = 8) writeonly buffer Results { Shaded shaded[]; };
void main() {
    translated();
    shaded[gl_VertexIndex] = Shaded(outputs, vec4[](gl_Position, out_color, out_texcoords01,
                                                    vec4(out_texcoord2, out_depth, 0.0), out_quaternion, out_view));
    gl_PointSize = 1.0;
})";

// An entry is 4 * register + component of an output, so 5 is o1.y. Here each semantic takes the
// component of its own number.
constexpr OutputMapTable in_order{0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10,
                                  11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21};

ShaderUnit unit_for(const std::string& text) {
    return unit_with_program(assemble_shader(text));
}

base::Result<std::string> translate(const ShaderUnit& unit, const OutputMapTable& semantics = in_order) {
    return translate_to_glsl(*unit.program_info, unit.entry_point, semantics);
}

struct VertexStage : ValidatedVulkan {
    // Declared before the objects that are made on it, so that they are destroyed first.
    Device device;
    // Bound at 5 to 8: the program with its operand descriptors, the ShadingBytes, the vertices,
    // and the results. Each has 65,536 bytes, into which a call's data has to fit.
    std::array<BufferRecord, 4> buffers;
    Owned<VkDescriptorSetLayout> set_layout;
    Owned<VkPipelineLayout> layout;
    // Each shade() replaces the uniforms, the entry and the semantics. The attributes, defaults,
    // depth map and viewport stay as the constructor or the test set them.
    ShadingBytes shading;
    /// While there is one, it runs the programs in place of their translations.
    Owned<VkPipeline> interpreting;

    VertexStage() {
        const auto found = open_device();
        // Vulkan lets a vertex shader write to a storage buffer only with this feature.
        const VkPhysicalDeviceFeatures features{.vertexPipelineStoresAndAtomics = VK_TRUE};
        const VkPhysicalDeviceVulkan13Features chain{
            .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES, .dynamicRendering = VK_TRUE};
        // The qualification is needed, since the inherited open_device() hides the free function.
        REQUIRE(display::open_device(device, found->instance, {found->physical, 0},
                                     std::array{VK_KHR_PUSH_DESCRIPTOR_EXTENSION_NAME}, &features,
                                     &chain) == VK_SUCCESS);
        std::array<VkDescriptorSetLayoutBinding, 4> bindings;
        for (u32 i = 0; i < buffers.size(); ++i) {
            buffers[i] = *create_buffer(device, 65536, VK_BUFFER_USAGE_STORAGE_BUFFER_BIT);
            bindings[i] = {5 + i, VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, 1, VK_SHADER_STAGE_VERTEX_BIT};
        }
        REQUIRE(set_layout.create(device, {.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
                                           .flags = VK_DESCRIPTOR_SET_LAYOUT_CREATE_PUSH_DESCRIPTOR_BIT_KHR,
                                           .bindingCount = bindings.size(),
                                           .pBindings = bindings.data()}) == VK_SUCCESS);
        REQUIRE(layout.create(device, {.sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
                                       .setLayoutCount = 1,
                                       .pSetLayouts = set_layout.address()}) == VK_SUCCESS);
        for (u32 r = 0; r < 16; ++r)
            shading.attributes[r] = {0, sizeof(InputRecord), 4 << 16 | 3 << 8 | 16 * r};
    }

    /// The validation layer hands each module to SPIR-V's validator.
    Owned<VkShaderModule> module_of(const std::string& text) const {
        const auto words = compile_glsl(text, "translated vertex shader");
        if (!words) FAIL(words.error().message);
        Owned<VkShaderModule> module;
        REQUIRE(create_shader_module(module, device, *words) == VK_SUCCESS);
        return module;
    }

    Owned<VkPipeline> pipeline_of(std::string text) const {
        // This module is dropped at once. It is made so that the validator also sees the text as
        // it stands, before main is renamed and storing_main added.
        module_of(text);
        text.replace(text.find("void main"), 9, "void translated");
        const Owned<VkShaderModule> module = module_of(text.append(storing_main));
        const VkPipelineShaderStageCreateInfo stage{.sType =
                                                        VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
                                                    .stage = VK_SHADER_STAGE_VERTEX_BIT,
                                                    .module = *module,
                                                    .pName = "main"};
        const VkPipelineVertexInputStateCreateInfo no_buffers{
            VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO};
        // A topology of zero is a list of points, so any number of vertices makes whole
        // primitives.
        const VkPipelineInputAssemblyStateCreateInfo points{
            VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO};
        // With rasterization off, the pipeline needs no viewport, multisample or fragment state.
        // The results leave through the storage buffer instead.
        const VkPipelineRasterizationStateCreateInfo discard{
            .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
            .rasterizerDiscardEnable = VK_TRUE,
            .lineWidth = 1};
        const VkPipelineRenderingCreateInfo no_targets{VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO};
        const VkGraphicsPipelineCreateInfo info{.sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
                                                .pNext = &no_targets,
                                                .stageCount = 1,
                                                .pStages = &stage,
                                                .pVertexInputState = &no_buffers,
                                                .pInputAssemblyState = &points,
                                                .pRasterizationState = &discard,
                                                .layout = *layout};
        VkPipeline pipeline = VK_NULL_HANDLE;
        REQUIRE(device.vk.vkCreateGraphicsPipelines(device.handle, nullptr, 1, &info, nullptr, &pipeline) ==
                VK_SUCCESS);
        return {device, pipeline};
    }

    /// Makes the test case run once with translated programs, and once with interpreted ones.
    void translate_or_interpret() {
        // Doctest runs the test case again for the other branch. This one leaves `interpreting`
        // empty, which tells shade() to translate.
        SUBCASE("translated") {}
        SUBCASE("interpreted") {
            // The interpreter has its outputs among its other registers.
            std::string text(embedded::interpreter_text);
            constexpr std::string_view placement = "#include \"gpu/shader/glsl/placement.glsl\"\n";
            text.replace(text.find(placement), placement.size(), embedded::placement_text);
            // Put before the last brace, the copy runs at the end of the function that closes the
            // text, and fills the array that storing_main reads.
            text.insert(text.rfind('}'), "for (int r = 0; r < 16; ++r) outputs[r] = registers[r];");
            interpreting = pipeline_of(text);
        }
    }

    void draw(VkCommandBuffer commands, VkPipeline pipeline, u32 count) const {
        for (u32 i = 0; i < buffers.size(); ++i) {
            const VkDescriptorBufferInfo whole{*buffers[i].buffer, 0, VK_WHOLE_SIZE};
            const VkWriteDescriptorSet write{.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                                             .dstBinding = 5 + i,
                                             .descriptorCount = 1,
                                             .descriptorType = VK_DESCRIPTOR_TYPE_STORAGE_BUFFER,
                                             .pBufferInfo = &whole};
            device.vk.vkCmdPushDescriptorSetKHR(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, *layout, 0, 1,
                                                &write);
        }
        const VkRenderingInfo rendering{
            .sType = VK_STRUCTURE_TYPE_RENDERING_INFO, .renderArea = {{}, {1, 1}}, .layerCount = 1};
        device.vk.vkCmdBeginRendering(commands, &rendering);
        device.vk.vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, pipeline);
        device.vk.vkCmdDraw(commands, count, 1, 0, 0);
        device.vk.vkCmdEndRendering(commands);
    }

    // Fills the buffers, draws one point for each vertex, waits, and returns a copy of the
    // results, which a later call can't overwrite. The vertices go over as plain bytes, so
    // shading.attributes has to describe their layout beforehand.
    template <class Vertex>
    std::vector<Shaded> shade(const ShaderUnit& unit, const std::vector<Vertex>& vertices,
                              const OutputMapTable& semantics = in_order) {
        shading.floats = unit.float_uniforms;
        shading.bools = unit.bool_uniforms;
        shading.entry = unit.entry_point;
        shading.semantics = semantics;
        // Takes the low three bytes apart, of which only the third is signed: 0x00FF0203 becomes
        // 3, 2, -1 and 0.
        std::ranges::transform(unit.int_uniforms, shading.integers.begin(), [](u32 word) {
            return std::array<i32, 4>{u8(word), u8(word >> 8), sign_extend(word >> 16, 8)};
        });
        std::memcpy(buffers[0].bytes.data(), &unit.program, sizeof unit.program);
        std::memcpy(&buffers[0].bytes[sizeof unit.program], &unit.operand_descriptors,
                    sizeof(OperandDescriptors));
        std::memcpy(buffers[1].bytes.data(), &shading, sizeof shading);
        std::memcpy(buffers[2].bytes.data(), vertices.data(), std::span(vertices).size_bytes());

        // The interpreter's pipeline reads its program from buffer 0 and so serves any unit, while
        // a translation needs a pipeline of its own. That one has to live until submit_and_wait()
        // returns, as the GPU uses it up to then.
        const Owned<VkPipeline> translated =
            interpreting ? Owned<VkPipeline>() : pipeline_of(*translate(unit, semantics));
        submit_and_wait(device, [&](VkCommandBuffer commands) {
            draw(commands, interpreting ? *interpreting : *translated, static_cast<u32>(vertices.size()));
        });
        const auto* const results = reinterpret_cast<const Shaded*>(buffers[3].bytes.data());
        return {results, results + vertices.size()};
    }

    /// False when the program nests deeper than a translation can.
    bool check_against_interpreter(const ShaderUnit& unit, const std::vector<InputRecord>& inputs,
                                   f32 tolerance = 0) {
        const std::vector<Shaded> shaded = shade(unit, inputs);
        // Vulkan lets a driver compute as if there were no NaN.
        const auto agree = [&](f32 a, f32 b) {
            // The first comparison also accepts equal infinities, whose difference would be NaN.
            // The tolerance is relative to the interpreter's value, b; at 0 it asks for equality.
            return a == b || std::isnan(b) || std::abs(a - b) <= tolerance * std::abs(b);
        };
        for (size_t i = 0; i < inputs.size(); ++i) {
            InterpreterState state{.inputs = inputs[i]};
            run_interpreter(unit, state);
            // Entries may have been popped by now, but the capacity still shows how far the stack
            // grew.
            if (state.flow.stack.capacity() > 16) return false;
            for (size_t r = 0; r < state.outputs.size(); ++r)
                if (!std::ranges::equal(shaded[i].outputs[r], state.outputs[r], agree))
                    FAIL_CHECK(fmt::format("o{} of vertex {} is {}, not {}", r, i, shaded[i].outputs[r],
                                           state.outputs[r]));
        }
        return true;
    }
};

/// Takes out what a GPU may compute in its own way: powers, logarithms and numbers too small to be normal.
void make_exact(ShaderUnit& unit, std::vector<InputRecord>& inputs) {
    using enum PicaOpcode;
    for (u32& word : unit.program)
        for (const PicaOpcode inexact : {Ex2, Lg2, Rsq})
            if (decode_opcode(word) == inexact) word = u32(Mov) << 26 | bits(word, 0, 26);
    // The old analysis belongs to the words before the change, so it is dropped and the unit
    // prepared anew.
    unit.program_info.reset();
    prepare_shader_unit(unit);

    const auto flush = [](std::span<Vec4> vectors) {
        for (Vec4& vector : vectors)
            for (f32& value : vector)
                if (std::fpclassify(value) == FP_SUBNORMAL) value = 0;
    };
    flush(unit.float_uniforms);
    for (InputRecord& record : inputs) flush(record);
}

// In the instructions, {0} is the round's number and {1} the one after it: two rounds of "Mov o{0}
// v{0};" give "Mov o0 v0;Mov o1 v1;".
std::string repeated(std::string_view instructions, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += fmt::format(fmt::runtime(instructions), i, i + 1);
    return text;
}

} // namespace

TEST_CASE_FIXTURE(VertexStage,
                  "random programs, translated or interpreted on the GPU, give the interpreter's outputs") {
    translate_or_interpret();
    RandomPrograms random;
    int compared = 0;
    for (int program = 0; program < 16; ++program) {
        INFO("program ", program);
        ShaderUnit unit = random.unit();
        std::vector<InputRecord> inputs = random.inputs();
        make_exact(unit, inputs);
        compared += check_against_interpreter(unit, inputs);
    }
    // A program that nests too deep adds 0. At least 13 of the 16 have to be compared, so the case
    // can't pass by skipping them.
    CHECK(compared > 12);
}

TEST_CASE_FIXTURE(VertexStage,
                  "powers and roots are close, and an endless program stops where the interpreter does") {
    check_against_interpreter(unit_for("Ex2 o0 v0; Lg2 o1 v0.y; Rsq o2 v0.z; End"),
                              {{{{2.5f, 10, 3}}}, {{{-3, 0, 0}}}}, 1e-5f);

    // 65,536 steps end within a pass, after the first of its two outputs.
    const std::string pass = "Add r0 r0 v0; Mov o0 r0;" + repeated("Nop;", 96) + "Mov o1 r0;";
    // A pass has 100 instructions, so 655 passes take 65,500 steps, and the 36 left get past the
    // Mov to o0 but not to the one to o1. Stopping at another pass, or on the other side of either
    // Mov, would change an output.
    check_against_interpreter(unit_for("again: " + pass + "JmpU !b0 again; End"), {{{{1, 2}}}});
}

TEST_CASE_FIXTURE(VertexStage,
                  "inputs of every type are read at any alignment, and outputs go where the table says") {
    translate_or_interpret();
    // -2 and 200 as bytes, -300 in 16 bits, then 1.5f.
    const std::vector<std::array<u8, 9>> vertices{{}, {0xFE, 200, 0xD4, 0xFE, 0, 0, 0xC0, 0x3F, 0x7F}};
    // The second vertex starts at byte 9, so its float is read from byte 1 + 9 + 3 = 13, and -300
    // from byte 11. v0 has two components and takes 7 and 8 from its default; v4 has none and
    // takes all four.
    shading.attributes = {{{0, 9, 2 << 16},
                           {0, 9, 1 << 16 | 1 << 8 | 1},
                           {0, 9, 1 << 16 | 2 << 8 | 2},
                           {1, 9, 1 << 16 | 3 << 8 | 3}}};
    shading.defaults.fill({5, 6, 7, 8});
    shading.defaults[4] = {0.001f, 0, -2.000005f, 2};
    // Entry 12, for instance, is o3.x, whose 1.5 arrives in texcoords01. The values -1, -2 and 64
    // lie outside the 64 components there are.
    const OutputMapTable semantics{16, 17, 18, 19, 0,  -1, -2, 64, 1,  4,  8,
                                   12, 2,  -1, 3,  -1, -1, -1, -1, -1, 15, -1};

    const Shaded shaded = shade(unit_for(repeated("Mov o{0} v{0};", 5) + "End"), vertices, semantics)[1];
    CHECK(shaded.color == Vec4{1, 1, 0, 0});
    CHECK(shaded.texcoords01 == Vec4{-56, 200, -300, 1.5f});
    CHECK(shaded.texcoord2_and_depth == Vec4{7, 0, 8, 0});
    CHECK(shaded.quaternion == Vec4{8, 0, 0, 0});
    CHECK(shaded.view == Vec4{0, 0, 8, 1});
    // A tenth of a pixel from the middle becomes two sixteenths, and z comes back to the end of its range.
    CHECK(shaded.position[0] == doctest::Approx(0.00125));
    CHECK(shaded.position[2] == 2);
}

TEST_CASE("only code that can be reached shapes a translation or stands in its way") {
    // Past End, the backward jump would form a loop and the last Mov would read v7. Neither may
    // leave a trace in the text.
    const std::string straight =
        *translate(unit_for("Mov o0 v3; inside: Mov o1 v5; End; JmpU b0 inside; Mov o0 v7"));
    CHECK(straight.find("budget") == std::string::npos);
    CHECK(straight.find("input_register(5u)") != std::string::npos);
    CHECK(straight.find("input_register(7u)") == std::string::npos);

    // End counts too, so 1,023 Nops are the most that fit.
    CHECK(translate(unit_for(repeated("Nop;", 1023) + "End")));
    CHECK(translate(unit_for(repeated("Nop;", 1024) + "End")).error().message ==
          "1025 reachable instructions, more than 1024");
    // Each call runs the block that holds all four calls, so the chains multiply by four at each
    // level, and eight levels already make 4^8 = 65,536.
    CHECK(translate(unit_for(repeated("f{0}: CallU b0 f0 e;", 4) + "e: End")).error().message ==
          "its flow goes more than 65536 ways");
}
