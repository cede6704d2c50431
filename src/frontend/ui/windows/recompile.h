// How far a recompile is, wherever that is shown.
#pragma once

#include "frontend/jobs/job.h"

namespace frontend {

inline constexpr f32 progress_width = 220;

struct JobProgress {
    /// From 0 to 1.
    f32 fraction = 0;
    /// What the job does, and for how long it has run: "compiling 45 of 90, 2:05".
    std::string text;
};

JobProgress progress_of(const RecompileJob& job, Instant now);

/// The bar with that text.
void compile_progress_text(const RecompileJob& job, Instant now, f32 width = progress_width);

} // namespace frontend
