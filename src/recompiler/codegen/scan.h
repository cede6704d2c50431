// Reads a generated function line by line, renames its uses of guest state to locals, and records
// what each line does to that state and to control flow. It knows the few forms that the emitters
// write and nothing else of C; what it does not recognise passes through, unless that uses `ctx`.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"

namespace recompiler {

/// Guest state that can live in a local: r0 to r15, the flags n, z, c and v, s0 to s31, and FPSCR.
inline constexpr u32 first_flag_slot = 16;
inline constexpr u32 first_vfp_slot = 20;
inline constexpr u32 fpscr_slot = 52;
inline constexpr u32 slot_count = 53;

using SlotSet = u64;

constexpr SlotSet slot_bit(u32 slot) {
    return SlotSet{1} << slot;
}

struct LocalDecl {
    std::string name;
    std::string_view type;
    std::string in_context;
};

const LocalDecl& local_register_decl(u32 slot);

enum class UseKind : u8 {
    Read,
    Write,  // a whole new value, by a plain `=`
    Update, // read and written at once, or its address taken
};

struct UseEvent {
    enum class Kind : u8 {
        Read,
        Write,
        StatementEnd,
        Sync,  // the context is handed to somebody else and taken back
        Leave, // a return or a tail call
        Dispatch,
        Goto,
        Block,
    };

    Kind kind = Kind::Read;
    bool conditional = false; // it may be skipped at run time
    u8 slot = 0;              // of a `Read` or `Write`
    bool whole = false;       // a `Write` that does not depend on the old value
    std::string_view label;   // of a `Goto`; points into the scanned line

    bool operator==(const UseEvent&) const = default;
};

/// Braces and conditions carry over from line to line of a function.
struct ScanState {
    std::vector<bool> braces; // for each open one, whether a condition stood before it
    bool conditional = false; // in the statement being read
};

struct ScannedLine {
    std::string text;
    std::vector<UseEvent> events;
    std::optional<std::string_view> label; // that the line defines; points into the scanned line
};

/// Adds the slots that the line touches to `used`. Throws at a use of `ctx` that it does not know.
ScannedLine rewrite_context_uses(std::string_view line, SlotSet& used, ScanState& state);

/// Whether the text around `line[start, end)` reads, writes or updates what is named there.
UseKind classify_use(std::string_view line, size_t start, size_t end);

struct IndexedUse {
    u32 index = 0;
    size_t length = 0;
};

/// Matches `prefix`, a decimal number and `suffix` at the start of `text`.
std::optional<IndexedUse> match_indexed_use(std::string_view text, std::string_view prefix,
                                            std::string_view suffix);

} // namespace recompiler
