// Moves the guest state that a generated function uses into C locals, so that the C compiler can
// hold it in registers, and has it stored back only where somebody else looks at the context.
#pragma once

#include <string>
#include <string_view>

namespace recompiler {

/// Takes a body as `emit_function` wrote it. The result declares the locals and redefines recomp.h's macros
/// for them.
std::string keep_in_locals(std::string_view body);

/// Follows each function: defines those macros as recomp.h does.
inline constexpr std::string_view default_macros = "#undef SYNC_OUT\n"
                                                   "#undef SYNC_IN\n"
                                                   "#undef BUDGET_LEFT\n"
                                                   "#undef READ_PAGES\n"
                                                   "#undef WRITE_PAGES\n"
                                                   "#undef FPSCR\n"
                                                   "#define SYNC_OUT() do { } while (0)\n"
                                                   "#define SYNC_IN() do { } while (0)\n"
                                                   "#define BUDGET_LEFT ctx->budget\n"
                                                   "#define READ_PAGES(c) ((c)->read_pages)\n"
                                                   "#define WRITE_PAGES(c) ((c)->write_pages)\n"
                                                   "#define FPSCR(c) (*(c)->fpscr)\n"
                                                   "\n";

} // namespace recompiler
