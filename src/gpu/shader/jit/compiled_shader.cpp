#include "gpu/shader/jit/compiled_shader.h"

#include <algorithm>
#include <utility>

#include "gpu/log.h"
#include "gpu/shader/lanes.h"

namespace gpu {

namespace {

using jit::lane_count;

/// After fewer groups it is too early to judge a program.
constexpr u64 groups_before_retiring = 64;

/// Spare lanes repeat the last record, so that they never disagree with it.
void pack_jit_inputs(jit::JitState& state, u16 registers, std::span<const InputRecord> group) {
    std::array<const InputRecord*, lane_count> records;
    for (size_t lane = 0; lane < lane_count; ++lane) records[lane] = &group[std::min(lane, group.size() - 1)];
    for_each_bit(registers, [&](u32 index) {
        transpose([&](size_t lane) { return (*records[lane])[index].data(); },
                  [&](size_t component) { return state.inputs[index][component].data(); });
    });
}

/// Only registers in the mask have to be cleared: the others are never written, and stay zero.
void reset(jit::EmitContext& emit, size_t expected_triangles) {
    emit.out_of_memory = false;
    for (EmitBuffer& lane : emit.lanes) {
        lane.triangles.clear();
        lane.triangles.reserve(expected_triangles);
        lane.vertex = 0;
        lane.primitive = lane.reversed = false;
        for (OutputRecord& corner : lane.staging)
            for_each_bit(emit.output_mask, [&](u32 index) { corner[index] = {}; });
    }
}

} // namespace

CompiledShader::CompiledShader(const ShaderState& shader_unit, CompiledProgram& code)
    : unit(shader_unit), compiled(code) {
    state.zeros = {};
    state.float_uniforms = unit.float_uniforms.data();
    state.bool_uniforms = unit.bool_uniforms;
    state.int_uniforms = unit.int_uniforms;
    state.met_nan = 0;
    state.emit = nullptr;
}

void CompiledShader::for_each_group(std::span<const InputRecord> inputs, auto visit) {
    for (size_t first = 0; first < inputs.size(); first += lane_count)
        visit(inputs.subspan(first, std::min<size_t>(lane_count, inputs.size() - first)));
    retire_if_it_bails_out_often((inputs.size() + lane_count - 1) / lane_count);
}

void CompiledShader::shade_vertices(std::span<const InputRecord> inputs, const OutputSink& sink) {
    // Every group overwrites the same registers; the others stay zero.
    std::array<OutputRecord, 4 * lane_count> records{};
    size_t filled = 0;
    const auto hand_on = [&] {
        if (filled != 0) sink(std::span(records).first(std::exchange(filled, 0)));
    };
    for_each_group(inputs, [&](std::span<const InputRecord> group) {
        if (!run_group(group)) {
            hand_on();
            return fall_back().shade_vertices(group, sink);
        }
        for_each_bit(compiled.outputs, [&, first = &records[filled]](u32 index) {
            transpose([&](size_t component) { return state.outputs[index][component].data(); },
                      [&](size_t lane) { return first[lane][index].data(); });
        });
        filled += group.size();
        if (filled == records.size()) hand_on();
    });
    hand_on();
}

void CompiledShader::run_geometry(std::span<const InputRecord> inputs,
                                  std::vector<EmittedTriangles>& triangles) {
    jit::EmitContext emit{.output_mask = compiled.outputs};
    state.emit = &emit;
    size_t expected_triangles = 0;
    for_each_group(inputs, [&](std::span<const InputRecord> group) {
        reset(emit, expected_triangles);
        if (!run_group(group) || emit.out_of_memory) return fall_back().run_geometry(group, triangles);
        for (size_t lane = 0; lane < group.size(); ++lane)
            triangles.push_back(std::move(emit.lanes[lane].triangles));
        expected_triangles = triangles.back().size();
    });
    state.emit = nullptr;
}

bool CompiledShader::run_group(std::span<const InputRecord> group) {
    pack_jit_inputs(state, compiled.inputs, group);
    return compiled.code.function<jit::ShaderFunction>()(&state) == 0;
}

BatchShader& CompiledShader::fall_back() {
    ++bail_outs;
    if (!batch) batch = std::make_unique<BatchShader>(unit);
    return *batch;
}

void CompiledShader::retire_if_it_bails_out_often(u64 groups) {
    const u64 total = compiled.groups_run += groups;
    const u64 bailed =
        bail_outs == 0 ? compiled.bail_outs.load() : compiled.bail_outs += std::exchange(bail_outs, 0);
    if (total >= groups_before_retiring && 4 * bailed > total && !compiled.interpreter_only.exchange(true))
        jit_log.debug("a program whose vertices part ways {} times in {} goes back to the interpreter",
                      bailed, total);
}

} // namespace gpu
