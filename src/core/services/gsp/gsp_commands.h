// The work that a title can ask of the GPU, by a request or through its queue alike. Addresses are the
// title's own; each command is done at once and reported later.
#pragma once

#include "base/log/log.h"
#include "core/services/gsp/gsp.h"

namespace core {

inline constexpr base::Log gsp_log{"morvek_core::services::gsp"};

enum class GxCommandId : u8 { dma, command_list, memory_fill, display_transfer, texture_copy, flush_cache };

void run_gx_command(System&, const GxCommand&);

} // namespace core
