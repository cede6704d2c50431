/*
 * Walks a line of generated C from left to right, replaces uses of the context with the names of
 * locals, and records what the line reads, writes, calls and jumps to. `LineScanner::scan` hands
 * each word to the `scan_` methods, which add events and text to one `ScannedLine`. Whether an
 * event is conditional depends on `ScanState`, which outlives the line, so lines must be scanned
 * in order with the same state. A use of `ctx` that the scanner does not know throws, since the
 * context may be out of date at that point.
 */
#include "recompiler/codegen/scan.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <stdexcept>

#include <fmt/format.h>

namespace recompiler {
namespace {

using Kind = UseEvent::Kind;

// Only the space reserved at first; a line may have more events.
constexpr size_t usual_event_count = 4;

// The order fixes the slots: n is `first_flag_slot`, z the one after it, then c and v. `flag_slot`
// and `describe_slot` both rely on it.
constexpr std::string_view flag_letters = "nzcv";

// `flags_read` must list each flag that `on_locals` names. If one were missing, the liveness pass
// would not know that it is needed, and a budget exit could fail to store it.
struct Condition {
    std::string_view name;
    std::string_view on_locals;
    std::string_view flags_read;
};

constexpr std::array<Condition, 14> conditions = {{
    {"C_EQ", "(flag_z_)", "z"},
    {"C_NE", "(!flag_z_)", "z"},
    {"C_CS", "(flag_c_)", "c"},
    {"C_CC", "(!flag_c_)", "c"},
    {"C_MI", "(flag_n_)", "n"},
    {"C_PL", "(!flag_n_)", "n"},
    {"C_VS", "(flag_v_)", "v"},
    {"C_VC", "(!flag_v_)", "v"},
    {"C_HI", "(flag_c_ && !flag_z_)", "cz"},
    {"C_LS", "(!flag_c_ || flag_z_)", "cz"},
    {"C_GE", "(flag_n_ == flag_v_)", "nv"},
    {"C_LT", "(flag_n_ != flag_v_)", "nv"},
    {"C_GT", "(!flag_z_ && flag_n_ == flag_v_)", "znv"},
    {"C_LE", "(flag_z_ || flag_n_ != flag_v_)", "znv"},
}};

struct ContractMacro {
    std::string_view name;
    Kind kind;
};

// These calls stay in the text as they are and merely add an event. The whole word must match, so
// `SVC_WAIT` is not taken for `SVC`.
constexpr std::array<ContractMacro, 14> contract_macros = {{
    {"SVC", Kind::Sync},
    {"SVC_WAIT", Kind::Sync},
    {"SVC_TICK", Kind::Sync},
    {"SVC_RELEASE", Kind::Sync},
    {"CALL", Kind::Sync},
    {"CALL_RETURNING", Kind::Sync},
    {"INTERPRET", Kind::Sync},
    {"RETURN", Kind::Leave},
    {"RETURN_TO", Kind::Leave},
    {"RETURN_TO_A", Kind::Leave},
    {"RETURN_TO_T", Kind::Leave},
    {"TAIL_CALL", Kind::Leave},
    {"JUMP_TO", Kind::Dispatch},
    {"BLOCK", Kind::Block},
}};

/// The fields that may be used through `ctx`, because they never live in a local.
constexpr std::array<std::string_view, 6> fields_in_context = {"q",   "ge",        "thumb",
                                                               "tls", "exclusive", "exclusive_address"};

/// The helpers that may be handed `ctx`: they touch no state that lives in a local, or `scan_vfp_call` has
/// recorded what they touch.
constexpr std::array<std::string_view, 16> context_helpers = {
    "mem_read8",        "mem_read16",     "mem_read32",  "mem_read_span", "mem_write8",     "mem_write16",
    "mem_write32",      "mem_write_span", "accumulate",  "saturate",      "media_parallel", "media_saturate",
    "media_saturate16", "media_select",   "vfp_compare", "vfp_vector"};

// From one of these words to the next `;`, `{` or `}`, events count as conditional: the code may
// be skipped, so a write there does not make the old value needless.
constexpr std::array<std::string_view, 6> conditional_keywords = {"if",   "for",   "else",
                                                                  "case", "while", "switch"};

// The place before one of these is both read and written. `<=` and `>=` are absent, so comparisons
// count as reads.
constexpr std::array<std::string_view, 12> updating_operators = {
    "<<=", ">>=", "+=", "-=", "*=", "/=", "%=", "&=", "|=", "^=", "++", "--"};

// Digits count too, so the scanner passes over a number such as 0x1F as one word.
bool is_identifier_character(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

size_t identifier_length(std::string_view text) {
    return static_cast<size_t>(
        std::find_if(text.begin(), text.end(), [](char c) { return !is_identifier_character(c); }) -
        text.begin());
}

// When all of the text is hex digits the search finds nothing, and the minimum turns that into the
// full length.
size_t hex_prefix_len(std::string_view text) {
    return std::min(text.find_first_not_of("0123456789ABCDEFabcdef"), text.size());
}

/// Whether `text` begins with `name`, and no identifier goes on after it.
bool starts_with_name(std::string_view text, std::string_view name) {
    // With the name `ctx->z`, `ctx->z)` matches but `ctx->zero` does not.
    return text.starts_with(name) && identifier_length(text.substr(name.size())) == 0;
}

// Gives the name without its colon: `L_1000:` yields `L_1000`, while `default:` and `case 3:`
// yield nothing. The colon must be the last character apart from blanks. `scan_goto` records its
// targets in the same form, so that the two can be matched.
std::optional<std::string_view> defined_label(std::string_view line) {
    const size_t first = line.find_first_not_of(" \t"), last = line.find_last_not_of(" \t");
    if (first == line.npos || line[last] != ':') return std::nullopt;
    const std::string_view name = line.substr(first, last - first);
    const bool is_block = name.starts_with("L_") && name.find(' ') == name.npos;
    return is_block || name == "dispatch" ? std::optional(name) : std::nullopt;
}

// The letter must be one of `flag_letters`.
u32 flag_slot(char letter) {
    return first_flag_slot + static_cast<u32>(flag_letters.find(letter));
}

const std::string& local_name(u32 slot) {
    return local_register_decl(slot).name;
}

/// Each `scan_` function looks at the text from the current position. When it recognises it, it moves
/// on and answers true.
class LineScanner {
public:
    LineScanner(std::string_view line, SlotSet& used, ScanState& state)
        : line(line), used(used), state(state) {}

    // Text is copied lazily, so whatever no method replaces, comments included, reaches the result
    // unchanged. FPSCR is tested here and not with the other fields because its use begins with
    // the asterisk. The result is moved out, so a scanner serves for one call.
    ScannedLine scan() {
        result.label = defined_label(line);
        result.text.reserve(line.size());
        result.events.reserve(usual_event_count);
        while (at < line.size()) {
            if (is_identifier_character(line[at]))
                scan_word();
            else if (line[at] == '/' && rest().starts_with("/*"))
                skip_comment();
            else if (line[at] == '*' && starts_with_name(rest(), local_register_decl(fpscr_slot).in_context))
                use_place(fpscr_slot, local_register_decl(fpscr_slot).in_context.size());
            else
                scan_punctuation();
        }
        result.text += line.substr(copied);
        return std::move(result);
    }

private:
    std::string_view rest() const { return line.substr(at); }

    UseEvent& record(Kind kind) {
        // One conditional brace among those still open is enough, however deep the event is nested
        // below it.
        const bool conditional =
            kind != Kind::StatementEnd &&
            (state.conditional || std::count(state.braces.begin(), state.braces.end(), true) > 0);
        return result.events.emplace_back(UseEvent{kind, conditional, 0, false, {}});
    }

    void record_read(u32 slot) {
        used |= slot_bit(slot);
        record(Kind::Read).slot = static_cast<u8>(slot);
    }

    // `whole` says that nothing of the old value survives. Only such a write, if also
    // unconditional, ends the need for the earlier value.
    void record_write(u32 slot, bool whole) {
        used |= slot_bit(slot);
        UseEvent& event = record(Kind::Write);
        event.slot = static_cast<u8>(slot);
        event.whole = whole;
    }

    // Appends the untouched input since the last replacement, then the new text, and moves both
    // positions behind the old text. In `a = ctx->r[1];`, with `at` 4 and length 9, this adds `a =
    // ` and `reg1_` and leaves both positions at 13. It returns true so that a `scan_` method can
    // end with it.
    bool replace(size_t length, std::string_view replacement) {
        result.text += line.substr(copied, at - copied);
        result.text += replacement;
        copied = at += length;
        return true;
    }

    bool use_place(u32 slot, size_t length) {
        // An update such as `ctx->r[2] += 1` gives a read and a write that is not whole.
        const UseKind kind = classify_use(line, at, at + length);
        if (kind != UseKind::Write) record_read(slot);
        if (kind != UseKind::Read) record_write(slot, kind == UseKind::Write);
        return replace(length, local_name(slot));
    }

    void skip_comment() {
        const size_t end = line.find("*/", at + 2);
        at = end == line.npos ? line.size() : end + 2;
    }

    void scan_punctuation() {
        const char c = line[at++];
        if (c == '?') state.conditional = true;
        if (c != ';' && c != '{' && c != '}') return;
        record(Kind::StatementEnd);
        // The brace inherits the condition of the statement that opens it, and only then is the
        // flag reset. After `if (x) {` the flag is false, but the entry on the stack keeps the
        // block's events conditional until its `}`.
        if (c == '{')
            state.braces.push_back(state.conditional);
        else if (c == '}' && !state.braces.empty())
            state.braces.pop_back();
        state.conditional = false;
    }

    // False means that the text stays. Events may have been recorded all the same, and `scan_word`
    // then steps over this one word, so the arguments after it are still scanned.
    bool scan_state_or_jump(std::string_view word) {
        if (word == "ctx") return scan_context_field();
        if (word == "goto") return scan_goto();
        if (word.starts_with("C_")) return scan_condition(word);
        return word.starts_with("vfp_") && scan_vfp_call();
    }

    void scan_word() {
        const std::string_view word = rest().substr(0, identifier_length(rest()));
        if (scan_state_or_jump(word)) return;
        if (std::find(conditional_keywords.begin(), conditional_keywords.end(), word) !=
            conditional_keywords.end())
            state.conditional = true;
        for (const ContractMacro& macro : contract_macros) {
            if (word == macro.name) record(macro.kind);
        }
        at += word.size();
    }

    bool scan_context_field() {
        // Only a constant decimal index can be tied to a local; `ctx->r[n]` matches nothing here
        // and ends in the exception below.
        if (const auto use = match_indexed_use(rest(), "ctx->r[", "]"))
            return use_place(use->index, use->length);
        if (const auto use = match_indexed_use(rest(), "ctx->vfp[", "]"))
            return use_place(first_vfp_slot + use->index, use->length);
        for (u32 slot = first_flag_slot; slot < first_vfp_slot; ++slot) {
            const std::string& field = local_register_decl(slot).in_context;
            if (starts_with_name(rest(), field)) return use_place(slot, field.size());
        }
        // Any other use would see a context that lacks what the locals hold.
        if (!is_field_in_context() && !is_helper_argument())
            throw std::logic_error(fmt::format("an unknown use of ctx in: {}", line));
        // An allowed use stays as it is, and `scan_word` steps over `ctx`.
        return false;
    }

    bool is_field_in_context() const {
        constexpr std::string_view arrow = "ctx->";
        return rest().starts_with(arrow) &&
               std::ranges::any_of(fields_in_context, [&](std::string_view field) {
                   return starts_with_name(rest().substr(arrow.size()), field);
               });
    }

    // Accepts `ctx` only as the first of several arguments, directly between `(` and a comma. The
    // helper's name is read backwards from the parenthesis in the original line, so `vfp_vector`
    // is still found after its call has been renamed in the result.
    bool is_helper_argument() const {
        if (!rest().starts_with("ctx,") || !line.substr(0, at).ends_with('(')) return false;
        const size_t end = at - 1;
        size_t begin = end;
        while (begin > 0 && is_identifier_character(line[begin - 1])) --begin;
        return std::ranges::find(context_helpers, line.substr(begin, end - begin)) != context_helpers.end();
    }

    bool scan_condition(std::string_view word) {
        const auto condition = std::find_if(conditions.begin(), conditions.end(),
                                            [&](const Condition& each) { return each.name == word; });
        if (condition == conditions.end()) return false;
        // The reads are recorded one flag at a time: `C_HI` records c, then z.
        for (const char letter : condition->flags_read) record_read(flag_slot(letter));
        return replace(word.size(), condition->on_locals);
    }

    /// The dispatch switch can go anywhere, so it is always entered with the context complete.
    bool scan_goto() {
        constexpr std::string_view to_dispatch = "goto dispatch;", to_block = "goto L_";
        if (rest().starts_with(to_dispatch)) {
            record(Kind::Dispatch);
            // The braces keep the store and the jump together when they are the body of an `if`.
            // `SYNC_OUT` stores the set that was put in force for this line because of the event
            // just recorded.
            return replace(to_dispatch.size(), "{ SYNC_OUT(); goto dispatch; }");
        }
        if (rest().starts_with(to_block)) {
            const std::string_view label = rest().substr(to_block.find('L'));
            // Takes `L_` and the hex digits after it: `goto L_80F0;` gives `L_80F0`. The text
            // itself needs no change.
            record(Kind::Goto).label = label.substr(0, 2 + hex_prefix_len(label.substr(2)));
        }
        return false;
    }

    bool scan_vfp_call() {
        constexpr std::string_view vector = "vfp_vector(";
        if (rest().starts_with(vector)) {
            // Counts as a sync, so the changed locals are due in the context here and, unless the
            // call is conditional, are taken as loaded again afterwards.
            record(Kind::Sync);
            return replace(vector.size(), "VFP_VECTOR(");
        }
        if (rest().starts_with("vfp_compare(")) {
            record_read(fpscr_slot);
            // Not a whole write, so the earlier FPSCR value stays needed.
            record_write(fpscr_slot, false);
            return false;
        }
        return scan_vfp_read() || scan_vfp_write();
    }

    // A double takes two consecutive words: `vfp_d(ctx, 3)` reads words 6 and 7 and becomes
    // `vfp_from_d(vfp6_, vfp7_)`. A single such as `vfp_s(ctx, 5)` becomes `vfp_from_s(vfp5_)`.
    bool scan_vfp_read() {
        if (const auto use = match_indexed_use(rest(), "vfp_s(ctx, ", ")")) {
            const u32 slot = first_vfp_slot + use->index;
            record_read(slot);
            return replace(use->length, fmt::format("vfp_from_s({})", local_name(slot)));
        }
        if (const auto use = match_indexed_use(rest(), "vfp_d(ctx, ", ")")) {
            const u32 low = first_vfp_slot + use->index * 2;
            record_read(low);
            record_read(low + 1);
            return replace(use->length,
                           fmt::format("vfp_from_d({}, {})", local_name(low), local_name(low + 1)));
        }
        return false;
    }

    /// Replaces the call's start: the value and the closing parenthesis stay. FPSCR says whether a tiny value
    /// is flushed to zero.
    bool scan_vfp_write() {
        if (const auto use = match_indexed_use(rest(), "vfp_set_s(ctx, ", ", ")) {
            const u32 slot = first_vfp_slot + use->index;
            record_read(fpscr_slot);
            record_write(slot, true);
            // `vfp_set_s(ctx, 5, x)` becomes `vfp5_ = vfp_to_s(ctx, x)`. Scanning goes on at the
            // value, so its reads are recorded after the write, which the liveness pass allows for
            // within a statement.
            return replace(use->length, fmt::format("{} = vfp_to_s(ctx, ", local_name(slot)));
        }
        if (const auto use = match_indexed_use(rest(), "vfp_set_d(ctx, ", ", ")) {
            const u32 low = first_vfp_slot + use->index * 2;
            record_read(fpscr_slot);
            record_write(low, true);
            record_write(low + 1, true);
            return replace(use->length,
                           fmt::format("VFP_SET_D({}, {}, ", local_name(low), local_name(low + 1)));
        }
        return false;
    }

    // Stays the original input throughout; what surrounds a use is judged by this text and not by
    // the result.
    const std::string_view line;
    SlotSet& used;
    ScanState& state;
    ScannedLine result;
    size_t at = 0;
    size_t copied = 0; // the input before this is in the result
};

// The slots lie in ascending groups: core registers, flags, VFP words and last FPSCR. The third
// VFP slot, for example, gives `vfp2_` for `ctx->vfp[2]`.
LocalDecl describe_slot(u32 slot) {
    if (slot < first_flag_slot)
        return {fmt::format("reg{}_", slot), "uint32_t", fmt::format("ctx->r[{}]", slot)};
    if (slot < first_vfp_slot) {
        const char letter = flag_letters[slot - first_flag_slot];
        return {fmt::format("flag_{}_", letter), "uint8_t", fmt::format("ctx->{}", letter)};
    }
    if (slot < fpscr_slot) {
        const u32 word = slot - first_vfp_slot;
        return {fmt::format("vfp{}_", word), "uint32_t", fmt::format("ctx->vfp[{}]", word)};
    }
    return {"fpscr_", "uint32_t", "*ctx->fpscr"};
}

} // namespace

// The table is built once, at the first call, so the returned references stay valid. A slot
// outside it throws from `at`.
const LocalDecl& local_register_decl(u32 slot) {
    static const auto declarations = [] {
        std::array<LocalDecl, slot_count> all;
        for (u32 each = 0; each < slot_count; ++each) all[each] = describe_slot(each);
        return all;
    }();
    return declarations.at(slot);
}

ScannedLine rewrite_context_uses(std::string_view line, SlotSet& used, ScanState& state) {
    return LineScanner(line, used, state).scan();
}

// Looks first at what follows the place, then at what precedes it. `r = 1` is a write, `r == 1` a
// read, and `r += 1`, `++r` and `&r` are updates, since a pointer may be used to read or write. A
// binary `&` before the place looks the same and also gives an update, which just makes the local
// count as changed.
UseKind classify_use(std::string_view line, size_t start, size_t end) {
    const std::string_view after = line.substr(std::min(line.find_first_not_of(' ', end), line.size()));
    if (after.starts_with('=') && !after.starts_with("==")) return UseKind::Write;
    if (std::any_of(updating_operators.begin(), updating_operators.end(),
                    [&](std::string_view op) { return after.starts_with(op); }))
        return UseKind::Update;

    std::string_view before = line.substr(0, start);
    while (before.ends_with(' ')) before.remove_suffix(1);
    const bool address_taken = before.ends_with('&') && !before.ends_with("&&");
    return address_taken || before.ends_with("++") || before.ends_with("--") ? UseKind::Update
                                                                             : UseKind::Read;
}

// The length covers prefix, digits and suffix: `ctx->r[12] + 1` gives index 12 and length 10.
// Without digits, with a number too large for `u32`, or with anything between the digits and the
// suffix, there is no match.
std::optional<IndexedUse> match_indexed_use(std::string_view text, std::string_view prefix,
                                            std::string_view suffix) {
    if (!text.starts_with(prefix)) return std::nullopt;
    u32 index = 0;
    const auto [digits_end, error] =
        std::from_chars(text.data() + prefix.size(), text.data() + text.size(), index);
    const auto length = static_cast<size_t>(digits_end - text.data());
    if (error != std::errc{} || !text.substr(length).starts_with(suffix)) return std::nullopt;
    return IndexedUse{index, length + suffix.size()};
}

} // namespace recompiler
