#include "gpu/draw/prepared_draws.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <mutex>
#include <utility>

#include <immintrin.h>

#include "base/thread.h"
#include "base/work_pool.h"
#include "gpu/draw/draw_kick.h"
#include "gpu/gpu.h"
#include "gpu/triangles/assemble.h"

namespace gpu {

namespace {

/// How much memory one list's jobs may copy, and how large the buffer for their vertices' bytes is. Draws
/// beyond that are shaded when their turn comes.
constexpr u64 max_copied_bytes = 64 << 20;

/// How many tasks for each worker are handed out ahead of the current draw. With few results waiting, their
/// memory is used again while it is still in the cache.
constexpr size_t tasks_ahead_for_each_worker = 2;

/// Waking a worker can cost as much as shading several hundred vertices, so one task does jobs of about this
/// many.
constexpr u32 task_weight = 2048;

/// About the time that shading a vertex takes. A worker that isn't done by then may have lost its core.
constexpr std::chrono::nanoseconds patience_for_a_vertex{100};

/// Vertices that were read one by one, since their bytes could not be copied in one piece.
struct FetchedVertices {
    base::FrameVector<InputRecord> records;
    std::optional<base::FrameVector<u32>> positions;
};

using DrawJobWork = std::variant<CapturedVertices, FetchedVertices>;

/// The state that a job was made from.
struct DrawJobInputs {
    DrawJobInputs(const Gpu& gpu, const GpuMemoryView& view, bool with_indices)
        : draw_number(gpu.counters.draws), write_generation(view.write_generation), indexed(with_indices),
          default_attributes(gpu.default_attributes), registers(gpu.registers), vertex_unit(gpu.vertex_unit) {
        if (geometry_stage_on(registers)) geometry_unit = std::make_unique<ShaderState>(gpu.geometry_unit);
    }

    u64 draw_number, write_generation;
    bool indexed;
    InputRecord default_attributes;
    Registers registers;
    ShaderState vertex_unit;
    std::unique_ptr<const ShaderState> geometry_unit; ///< null while that stage is off
    std::vector<GuestRange> reads;                    ///< where the indices and vertices came from
};

u64 size_in_bytes(const auto& list) {
    return std::span(list).size_bytes();
}

u64 size_in_bytes(const DrawJobWork& work) {
    if (const auto* fetched = std::get_if<FetchedVertices>(&work))
        return size_in_bytes(fetched->records) +
               (fetched->positions ? size_in_bytes(*fetched->positions) : 0);
    return std::get<CapturedVertices>(work).index_bytes.size();
}

DrawJobWork gather_work(Gpu& shadow, const GpuMemoryView& view, bool indexed) {
    const Registers& registers = shadow.registers;
    VertexWorkspace& workspace = *shadow.vertex_workspace;
    if (indexed) load_index_buffer(registers, view, workspace);
    const VertexLayout& layout = vertex_layout(workspace.layouts, registers, shadow.default_attributes);
    if (auto captured = capture_vertices(registers, view, layout, workspace, indexed))
        return std::move(*captured);

    load_vertex_attributes(registers, view, layout, workspace, indexed);
    FetchedVertices fetched{std::move(workspace.inputs)};
    if (indexed) fetched.positions = workspace.remapped;
    return fetched;
}

FetchedVertices fetch(const Registers& registers, const DrawJobWork& work) {
    if (const auto* fetched = std::get_if<FetchedVertices>(&work)) return *fetched;
    LocatedVertices located = locate_vertices(registers, std::get<CapturedVertices>(work));
    return {fetch_vertices(located, 0, located.unique.size()), std::move(located.positions)};
}

PreparedDrawResult prepare_draw(const DrawJobInputs& inputs, const DrawJobWork& work) {
    const Registers& registers = inputs.registers;
    const auto viewport = viewport_config(registers);
    if (!viewport) return {};

    const FetchedVertices fetched = fetch(registers, work);
    const ShaderState& geometry_unit = inputs.geometry_unit ? *inputs.geometry_unit : default_shader_unit();
    ShadedDraw shaded = shade_draw_vertices(
        registers, {inputs.vertex_unit, geometry_unit, fetched.records, fetched.positions});
    AssembledTriangles triangles =
        assemble_triangles(registers, shaded.vertices, shaded.positions, *viewport);
    return {std::move(shaded.vertices), std::move(triangles), registers[reg::vertex_count]};
}

bool matches_prepared_draw(const DrawJobInputs& job, const Gpu& gpu, const GpuMemoryView& view,
                           bool indexed) {
    return job.write_generation == view.write_generation && job.indexed == indexed &&
           job.registers == gpu.registers &&
           std::memcmp(&job.default_attributes, &gpu.default_attributes, sizeof(InputRecord)) == 0 &&
           same_shader_state(job.vertex_unit, gpu.vertex_unit) &&
           (!job.geometry_unit || same_shader_state(*job.geometry_unit, gpu.geometry_unit));
}

} // namespace

/// One draw's shading. A worker does it, unless the emulation thread withdraws the job first.
class PreparedDraws::Job {
public:
    Job(const Gpu& shadow, const GpuMemoryView& view, bool indexed) : inputs(shadow, view, indexed) {}

    /// Called on a worker. If it fails, there is no result, and the draw shades its vertices itself.
    void run_draw_job() {
        const std::lock_guard lock(worker_inside);
        if (!leave_waiting(State::running)) return;
        base::run_guarded([&] { result = prepare_draw(inputs, work); });
        state = State::done;
    }

    /// Gives the result, or does the job here if the worker is late. Going to sleep takes longer than most
    /// jobs, and waiting for a worker that has lost its core far longer.
    std::optional<PreparedDrawResult> wait_draw_job() {
        if (withdraw() || !is_done_soon()) return prepare_draw(inputs, work);
        return std::move(result);
    }

    /// False when a worker has already begun the job.
    bool withdraw() { return leave_waiting(State::withdrawn); }
    bool is_running() const { return state == State::running; }
    void wait_for_worker() {
        if (is_running()) const std::lock_guard lock(worker_inside);
    }

    /// Both are filled before the pool gets the job, and only read from then on.
    DrawJobInputs inputs;
    DrawJobWork work;

private:
    enum class State : u32 { waiting, running, done, withdrawn };

    bool leave_waiting(State next) {
        State expected = State::waiting;
        return state.compare_exchange_strong(expected, next);
    }

    bool is_done_soon() const {
        using Clock = std::chrono::steady_clock;
        if (!is_running()) return true;
        const auto deadline = Clock::now() + inputs.registers[reg::vertex_count] * patience_for_a_vertex;
        while (is_running() && Clock::now() < deadline) _mm_pause();
        return !is_running();
    }

    std::mutex worker_inside;
    std::atomic<State> state = State::waiting;
    std::optional<PreparedDrawResult> result; ///< the worker's until it is done
};

PreparedDraws::PreparedDraws(Gpu& owner) : gpu(owner) {
    gpu.prepared_draws = this;
}

PreparedDraws::~PreparedDraws() {
    gpu.prepared_draws = nullptr;
    std::erase(jobs, nullptr);
    for (const auto& job : jobs) job->withdraw();
    for (const auto& job : jobs) job->wait_for_worker();
}

void PreparedDraws::add(Gpu& shadow, const GpuMemoryView& view, bool indexed) {
    const u32 count = shadow.registers[reg::vertex_count];
    if (count < smallest_prepared_vertex_count || count > max_draw_vertices ||
        copied_bytes > max_copied_bytes)
        return;

    VertexWorkspace& workspace = *shadow.vertex_workspace;
    if (workspace.captures.size() == 0) workspace.captures = base::ZeroedArray<u8>(max_copied_bytes);
    if (jobs.empty()) workspace.captured_size = 0;

    const auto job = std::make_shared<Job>(shadow, view, indexed);
    GpuMemoryView noting = view;
    noting.before_read = [&](GuestRange range) { job->inputs.reads.push_back(range); };
    job->work = gather_work(shadow, noting, indexed);
    copied_bytes += sizeof(Job) + size_in_bytes(job->work) + size_in_bytes(job->inputs.reads);
    jobs.push_back(job);
    weight_before.push_back(weight_before.back() + std::min(count, task_weight));
    offer_jobs(true);
}

std::optional<PreparedDrawResult> PreparedDraws::take(const Gpu& live, const GpuMemoryView& view,
                                                      bool indexed) {
    while (next_taken < jobs.size() && jobs[next_taken]->inputs.draw_number <= live.counters.draws) {
        std::shared_ptr<Job>& job = jobs[next_taken++];
        const DrawJobInputs& inputs = job->inputs;
        if (inputs.draw_number == live.counters.draws && matches_prepared_draw(inputs, live, view, indexed)) {
            // The renderer may hold newer pixels for these bytes. If it writes them back here, the job no
            // longer fits.
            for (const GuestRange& range : inputs.reads) announce_read(view, range);
            if (inputs.write_generation == view.write_generation) {
                offer_jobs(false);
                auto result = job->wait_draw_job();
                if (!job->is_running()) job = nullptr;
                return result;
            }
        }
        job->withdraw();
    }
    return std::nullopt;
}

void PreparedDraws::offer_jobs(bool more_may_come) {
    base::WorkPool& pool = base::WorkPool::shared();
    const u64 horizon =
        weight_before[next_taken] + tasks_ahead_for_each_worker * pool.workers() * task_weight;
    next_offered = std::max(next_offered, next_taken);
    while (next_offered < jobs.size() && weight_before[next_offered] < horizon) {
        const auto full = std::ranges::lower_bound(weight_before, weight_before[next_offered] + task_weight);
        if (full == weight_before.end() && more_may_come) return;
        const size_t end = std::min<size_t>(full - weight_before.begin(), jobs.size());
        pool.submit([task = std::vector(jobs.data() + next_offered, jobs.data() + end)] {
            for (const auto& job : task) job->run_draw_job();
        });
        next_offered = end;
    }
}

} // namespace gpu
