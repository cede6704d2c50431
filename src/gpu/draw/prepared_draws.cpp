#include "gpu/draw/prepared_draws.h"

#include <condition_variable>
#include <cstring>
#include <mutex>
#include <utility>

#include "base/thread.h"
#include "base/work_pool.h"
#include "gpu/draw/draw_kick.h"
#include "gpu/gpu.h"
#include "gpu/triangles/assemble.h"

namespace gpu {

namespace {

/// Of one list's jobs and their results. Beyond it, draws are shaded when their turn comes.
constexpr u64 max_held_bytes = 256 << 20;

/// For vertices that cannot be copied in one piece.
struct FetchedVertices {
    std::vector<InputRecord> records;
    std::optional<std::vector<u32>> positions;
};

using DrawJobWork = std::variant<CapturedVertices, FetchedVertices>;

/// The state that a job was made from.
struct DrawJobInputs {
    DrawJobInputs(const Gpu& gpu, const GpuMemoryView& view, bool with_indices)
        : draw_number(gpu.counters.draws), write_generation(view.write_generation), indexed(with_indices),
          default_attributes(gpu.default_attributes), registers(gpu.registers),
          vertex_unit(copy_for_shading(gpu.vertex_unit)) {
        if (geometry_stage_on(registers))
            geometry_unit = std::make_unique<ShaderUnit>(copy_for_shading(gpu.geometry_unit));
    }

    u64 draw_number, write_generation;
    bool indexed;
    InputRecord default_attributes;
    Registers registers;
    ShaderUnit vertex_unit;
    std::unique_ptr<const ShaderUnit> geometry_unit; ///< null while that stage is off
    std::vector<GuestRange> reads;                   ///< where the indices and vertices came from
};

template <class T> u64 size_in_bytes(const std::vector<T>& list) {
    return list.size() * sizeof(T);
}

u64 size_in_bytes(const DrawJobWork& work) {
    if (const auto* fetched = std::get_if<FetchedVertices>(&work))
        return size_in_bytes(fetched->records) +
               (fetched->positions ? size_in_bytes(*fetched->positions) : 0);
    const auto& captured = std::get<CapturedVertices>(work);
    u64 total = captured.index_bytes.size();
    for (const auto& bytes : captured.bytes) total += bytes.size();
    return total;
}

u64 size_in_bytes(const PreparedDrawResult& result) {
    return size_in_bytes(result.vertices) + size_in_bytes(result.triangles.vertices) +
           size_in_bytes(result.triangles.indices);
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

FetchedVertices fetch(const Registers& registers, DrawJobWork work) {
    if (auto* fetched = std::get_if<FetchedVertices>(&work)) return std::move(*fetched);
    LocatedVertices located = locate_vertices(registers, std::get<CapturedVertices>(work));
    return {fetch_vertices(located), std::move(located.positions)};
}

PreparedDrawResult prepare_draw(const DrawJobInputs& inputs, DrawJobWork work) {
    const Registers& registers = inputs.registers;
    const auto viewport = viewport_config(registers);
    if (!viewport) return {};

    const FetchedVertices fetched = fetch(registers, std::move(work));
    const ShaderUnit& geometry_unit = inputs.geometry_unit ? *inputs.geometry_unit : default_shader_unit();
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

/// Whoever takes the work out of the slot does it: a worker, or the emulation thread.
class PreparedDraws::Job {
public:
    Job(const Gpu& shadow, const GpuMemoryView& view, bool indexed) : inputs(shadow, view, indexed) {}

    /// On a worker. `held` is only touched while the list lasts: afterwards the slot has no work.
    void run_draw_job(std::atomic<u64>* held) {
        std::unique_lock lock(mutex);
        if (!work || *held > max_held_bytes) return;
        DrawJobWork taken = *std::exchange(work, std::nullopt);
        running = true;
        lock.unlock();

        std::optional<PreparedDrawResult> made;
        base::run_guarded([&] { made = prepare_draw(inputs, std::move(taken)); });
        if (made) *held += size_in_bytes(*made);

        lock.lock();
        result = std::move(made);
        running = false;
        finished.notify_all();
    }

    std::optional<PreparedDrawResult> wait_draw_job(std::atomic<u64>& held) {
        if (auto own = withdraw_work()) return prepare_draw(inputs, std::move(*own));
        auto made = wait_for_worker();
        if (made) held -= size_in_bytes(*made);
        return made;
    }

    std::optional<DrawJobWork> withdraw_work() {
        const std::lock_guard lock(mutex);
        return std::exchange(work, std::nullopt);
    }

    std::optional<PreparedDrawResult> wait_for_worker() {
        std::unique_lock lock(mutex);
        finished.wait(lock, [&] { return !running; });
        return std::exchange(result, std::nullopt);
    }

    /// Both are filled before the pool hears of the job.
    DrawJobInputs inputs;
    std::optional<DrawJobWork> work;

private:
    std::mutex mutex;
    std::condition_variable finished;
    bool running = false;
    std::optional<PreparedDrawResult> result;
};

PreparedDraws::PreparedDraws(Gpu& owner) : gpu(owner) {
    gpu.prepared_draws = this;
}

PreparedDraws::~PreparedDraws() {
    gpu.prepared_draws = nullptr;
    for (const auto& job : jobs) job->withdraw_work();
    for (const auto& job : jobs) job->wait_for_worker();
}

void PreparedDraws::add(Gpu& shadow, const GpuMemoryView& view, bool indexed) {
    const u32 count = shadow.registers[reg::vertex_count];
    if (count < smallest_prepared_vertex_count || count > max_draw_vertices || held_bytes > max_held_bytes)
        return;

    const auto job = std::make_shared<Job>(shadow, view, indexed);
    GpuMemoryView noting = view;
    noting.before_read = [&](GuestRange range) { job->inputs.reads.push_back(range); };
    job->work = gather_work(shadow, noting, indexed);
    held_bytes += sizeof(Job) + size_in_bytes(*job->work) + size_in_bytes(job->inputs.reads);
    jobs.push_back(job);
    base::WorkPool::shared().submit([job, held = &held_bytes] { job->run_draw_job(held); });
}

std::optional<PreparedDrawResult> PreparedDraws::take(const Gpu& live, const GpuMemoryView& view,
                                                      bool indexed) {
    while (next < jobs.size() && jobs[next]->inputs.draw_number <= live.counters.draws) {
        Job& job = *jobs[next++];
        const auto fits = [&] {
            return job.inputs.draw_number == live.counters.draws &&
                   matches_prepared_draw(job.inputs, live, view, indexed);
        };
        if (fits()) {
            // The renderer may hold pixels that belong into these bytes; writing them back ends the match.
            for (const GuestRange& range : job.inputs.reads) announce_read(view, range);
            if (fits()) return job.wait_draw_job(held_bytes);
        }
        job.withdraw_work();
    }
    return std::nullopt;
}

} // namespace gpu
