/*
 * Splits the inputs into batches of eight, loads their registers side by side and runs them as one
 * path. The kernel does the straight runs of arithmetic, while `run_path` handles flow, emits and
 * unknown opcodes. When a flag test divides the lanes, one side is queued in `waiting` with a full
 * copy of the registers, and `shade_batch` runs such paths until none is left. Each path writes
 * results only for its own lanes, so the order of the paths does not matter.
 */
#include "gpu/shader/batch.h"

#include <algorithm>

#include "base/log/log.h"
#include "gpu/shader/lanes.h"

namespace gpu {

namespace {

constexpr base::Log logger{"morvek_gpu::shader::batch"};

// 19 inputs are visited as 8, 8 and 3; with no inputs `visit` is not called, so a batch has at
// least one record.
void for_each_batch(std::span<const InputRecord> inputs, auto visit) {
    for (size_t first = 0; first < inputs.size(); first += batch_lanes)
        visit(inputs.subspan(first, std::min<size_t>(batch_lanes, inputs.size() - first)));
}

void repeat_in_lanes(BatchRegister& target, const Vec4& value) {
    const auto row = [](f32 x) { return BatchRow{{x, x, x, x, x, x, x, x}}; };
    target = {row(value[0]), row(value[1]), row(value[2]), row(value[3])};
}

} // namespace

BatchKernel best_batch_kernel() {
    return __builtin_cpu_supports("avx2") ? batch_kernel_avx2 : batch_kernel_sse2;
}

// Float uniforms are spread over the lanes once, here, while the entry point and uniform
// conditions are read from the unit during each run.
BatchShader::BatchShader(const ShaderState& shader_unit, BatchKernel arithmetic)
    : unit(shader_unit), program(*unit.program_info), kernel(arithmetic) {
    for (u32 i = 0; i < float_uniform_count; ++i) repeat_in_lanes(uniforms[i], unit.float_uniforms[i]);
    // The extra row after the last uniform is zero; the kernel reads it when a relative index is
    // out of range.
    uniforms.back() = {};
    // Temporaries that the program reads but never writes get their value only here, since loading
    // a batch resets just the written ones.
    for (u32 index = first_temporary; index < first_uniform; ++index)
        repeat_in_lanes(path.state.sources[index], default_vector);
}

void BatchShader::shade_vertices(std::span<const InputRecord> inputs, const OutputSink& sink) {
    // Every batch overwrites the same registers; the others stay zero.
    std::array<OutputRecord, batch_lanes> records{};
    for_each_batch(inputs, [&](std::span<const InputRecord> batch) {
        const auto outputs = std::span(records).first(batch.size());
        shade_batch(batch, {.outputs = outputs});
        // The next batch reuses these records, so the sink must be done with them when it returns.
        sink(outputs);
    });
}

void BatchShader::run_geometry(std::span<const InputRecord> inputs,
                               std::vector<EmittedTriangles>& triangles) {
    for_each_batch(inputs, [&](std::span<const InputRecord> batch) {
        // New buffers for each batch keep one input's emit state from reaching another's.
        std::array<EmitBuffer, batch_lanes> buffers;
        shade_batch(batch, {.emit = buffers});
        for (size_t lane = 0; lane < batch.size(); ++lane)
            triangles.push_back(std::move(buffers[lane].triangles));
    });
}

void BatchShader::shade_batch(std::span<const InputRecord> inputs, const Results& results) {
    load_batch_inputs(inputs);
    run_path(results);
    while (!waiting.empty()) {
        // The path is taken out before it runs, because running it can split again and add to
        // `waiting`.
        path = std::move(waiting.back());
        waiting.pop_back();
        run_path(results);
    }
}

/// Registers that no instruction names are left as they are. Spare lanes repeat the last record, so that they
/// compute on ordinary numbers.
void BatchShader::load_batch_inputs(std::span<const InputRecord> inputs) {
    BatchState& state = path.state;
    std::array<const InputRecord*, batch_lanes> records;
    for (size_t lane = 0; lane < batch_lanes; ++lane)
        records[lane] = &inputs[std::min(lane, inputs.size() - 1)];

    // Turns records of four components into rows of lanes, four records at a time.
    for_each_bit(program.inputs_read, [&](u32 index) {
        for (size_t first = 0; first < batch_lanes; first += 4)
            transpose([&](size_t lane) { return (*records[first + lane])[index].data(); },
                      [&](size_t component) { return state.sources[index][component].lanes + first; });
    });
    for_each_bit(program.outputs_written, [&](u32 index) { repeat_in_lanes(state.outputs[index], {}); });
    for_each_bit(program.temporaries_written,
                 [&](u32 index) { repeat_in_lanes(state.sources[first_temporary + index], default_vector); });
    state.a0x = state.a0y = {};
    state.cmp_x = state.cmp_y = 0;

    path.flow.start(unit.entry_point);
    // Three inputs give 0b111: spare lanes are computed, but belong to no path and so store
    // nothing.
    path.lanes = (1u << inputs.size()) - 1;
}

void BatchShader::run_path(const Results& results) {
    Flow& flow = path.flow;
    while (unwind(flow)) {
        const DecodedInstruction& instruction = program.instructions[flow.pc];
        if (instruction.opcode == PicaOpcode::Unknown) {
            if (logger.enabled(base::LogLevel::debug))
                logger.debug("unimplemented shader opcode {}", opcode_text(instruction.word));
            // An unknown instruction is stepped over as if it did nothing.
            flow.advance(1);
        } else if (!is_flow(instruction.opcode)) {
            // The kernel returns how many instructions it finished, and the program counter moves
            // on by that many.
            flow.advance(kernel(path.state, uniforms, {&instruction, straight_run_limit(flow)}, flow.aL));
        } else if (tests_flags(instruction.opcode)) {
            branch_on_flags(instruction);
        } else {
            // A vertex run passes no emit buffers, so there the emit instructions only move the
            // flow on.
            if (!results.emit.empty()) emit(instruction, results.emit);
            follow(flow, instruction, unit, uniform_condition_holds(instruction, unit));
        }
    }
    if (!results.outputs.empty()) store_outputs(results.outputs);
}

// Flags differ from lane to lane, unlike uniform conditions, so only this kind of branch can split
// a path. With lanes 0xFF and 0x0F taking the branch, 0xF0 is queued on the other side and this
// path keeps 0x0F. Every split leaves both sides at least one lane, which bounds the queue.
void BatchShader::branch_on_flags(const DecodedInstruction& instruction) {
    const u32 taking = condition_holds(instruction, path.state.cmp_x, path.state.cmp_y) & path.lanes;
    if (taking != 0 && taking != path.lanes) {
        // The copy must be made before `path` moves on, so that both sides start from the same
        // registers and flow.
        Path& others = waiting.emplace_back(path);
        others.lanes &= ~taking;
        follow(others.flow, instruction, unit, false);
        path.lanes = taking;
    }
    // After a split all remaining lanes take the branch; without one, they agree either way.
    follow(path.flow, instruction, unit, taking != 0);
}

void BatchShader::emit(const DecodedInstruction& instruction, std::span<EmitBuffer> buffers) const {
    if (instruction.opcode == PicaOpcode::SetEmit) {
        for_each_bit(path.lanes, [&](u32 lane) { set_emit(buffers[lane], instruction); });
    } else if (instruction.opcode == PicaOpcode::Emit) {
        std::array<OutputRecord, batch_lanes> records{};
        store_outputs(records);
        for_each_bit(path.lanes, [&](u32 lane) { emit_vertex(buffers[lane], records[lane]); });
    }
}

/// Writes only the records of the lanes that took this path.
void BatchShader::store_outputs(std::span<OutputRecord> records) const {
    // The transpose writes four lanes at once, so lanes of other paths need a place where their
    // values do no harm.
    OutputRecord discarded;
    std::array<OutputRecord*, batch_lanes> targets;
    for (u32 lane = 0; lane < batch_lanes; ++lane)
        targets[lane] = bit(path.lanes, lane) ? &records[lane] : &discarded;

    for_each_bit(program.outputs_written, [&](u32 index) {
        for (size_t first = 0; first < batch_lanes; first += 4)
            transpose([&](size_t component) { return path.state.outputs[index][component].lanes + first; },
                      [&](size_t lane) { return (*targets[first + lane])[index].data(); });
    });
}

} // namespace gpu
