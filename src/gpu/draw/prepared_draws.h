// Shading ahead, for a renderer that wants its vertices shaded. The shadow `Gpu` runs a command list first
// and leaves a job on the work pool for each large draw; when the real `Gpu` gets to that draw, it takes the
// job's triangles if the job still fits. Emulation thread; a job has copies of all that it reads.
#pragma once

#include <memory>
#include <vector>

#include "gpu/draw/draw.h"

namespace gpu {

/// A smaller draw is shaded faster than it is handed over.
inline constexpr u32 smallest_prepared_vertex_count = 64;

class PreparedDraws {
public:
    /// While this object lives, it is the `Gpu`'s `prepared_draws`.
    explicit PreparedDraws(Gpu&);
    PreparedDraws(const PreparedDraws&) = delete;

    /// Cancels the jobs that are left, and waits for those that are under way.
    ~PreparedDraws();

    /// Makes a job for the draw that the shadow is kicking.
    void add(Gpu& shadow, const GpuMemoryView&, bool indexed);

    /// Called once for each draw that the real `Gpu` kicks. Takes the result of the draw's job, or does the
    /// job here if no worker is about to finish it. Gives nothing when there is no job, it was made from
    /// other state or bytes, or it failed.
    std::optional<PreparedDrawResult> take(const Gpu&, const GpuMemoryView&, bool indexed);

private:
    class Job;

    void offer_jobs(bool more_may_come);

    Gpu& gpu;
    std::vector<std::shared_ptr<Job>> jobs; ///< in the order of their draws; null once taken and ended
    std::vector<u64> weight_before{0};      ///< for each job, that of all before it; at the end, that of all
    size_t next_taken = 0, next_offered = 0;
    u64 copied_bytes = 0;
};

} // namespace gpu
