// Span hoisting: loads or stores off one base register share one look-up in the page table. The first pass
// over a function gives the plan, and the second pass writes the accesses by it.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/types.h"

namespace recompiler {

/// An access at the value that a register has at an instruction, plus a constant.
struct MemoryAccess {
    u32 address = 0; // of the instruction
    u32 base_register = 0;
    i32 offset = 0;
    u32 size = 0; // in bytes
    bool store = false;
};

struct SpanDeclaration {
    std::string name;
    u32 base_register = 0;
    i32 first_offset = 0;
    u32 length = 0;
    bool store = false;
};

/// Where an access lies in its span.
struct SpanUse {
    std::string name;
    u32 delta = 0;
};

struct SpanPlan {
    std::map<u32, std::vector<SpanDeclaration>> declarations; // by the instruction they stand before
    std::map<std::pair<u32, u32>, SpanUse> accesses;          // by instruction and index within it
};

/// The text that the first pass wrote for one instruction.
struct InstructionText {
    u32 address = 0;
    std::string_view text;
};

/// `entries` ascends; `instructions` and `accesses` are in the order of their emission.
SpanPlan hoist_spans(std::span<const u32> entries, std::span<const InstructionText> instructions,
                     std::span<const MemoryAccess> accesses);

/// A load as an expression and a store as a call without its semicolon, through a span if there is one.
std::string span_read_text(const std::optional<SpanUse>& span, u32 size, std::string_view address);
std::string span_write_text(const std::optional<SpanUse>& span, u32 size, std::string_view address,
                            std::string_view value);

} // namespace recompiler
