#include "recompiler/natives/natives.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "recompiler/natives/trial.h"

namespace recompiler {
namespace {

/// Consecutive words of a routine. Where a branch leads depends on the linker, so only its top byte counts.
struct KnownWords {
    u32 offset;
    std::vector<u32> words;
};

struct NativePattern {
    NativeRoutine routine;
    std::string_view name;
    u32 length;
    std::vector<KnownWords> known;
    /// The offsets of the branches that leave the routine.
    std::vector<u32> branches;
};

const NativePattern& natives_pattern(NativeRoutine routine) {
    // clang-format off
    static const NativePattern patterns[] = {
        {NativeRoutine::uidivmod, "uidivmod", 48,
         {{0, {0xE3B02000, 0xE0713120, 0x3AFFFFFE, 0xE07132A0, 0x3AFFFFFE, 0xE0713420, 0x3AFFFFFE, 0xE0713620,
               0x3AFFFFFE, 0xE0713820, 0x3AFFFFFE, 0xEAFFFFFE}}},
         {8, 16, 24, 32, 40, 44}},
        {NativeRoutine::idivmod, "idivmod", 556,
         {{0, {0xE1903001, 0x4A00004D, 0xE07130A0, 0x3A000044, 0xE3B02000, 0xE0713220, 0x3A000034, 0xE0713420}},
          {544, {0xE3B00000, 0xEBFFFFFE, 0xE8BD8002}}},
         {548}},
        {NativeRoutine::uldivmod, "uldivmod", 752,
         {{0, {0xE92D4070, 0xE1A04003, 0xE1A05002, 0xE1A03001, 0xE1A02000, 0xE3540000, 0x11A0C004, 0x01A0C005}},
          {576, {0xE2800001, 0xE0522005, 0xE0C33004, 0xE8BD8070, 0xE92D000C, 0xE3A01000, 0xE3A00000, 0xEBFFFFFE}}},
         {604}},
        {NativeRoutine::ldivmod, "ldivmod", 80,
         {{0, {0xE92D4010, 0xE1B040C1, 0xE02440A3, 0x5A000001, 0xE2700000, 0xE2E11000, 0xE1130003, 0x5A000001,
               0xE2722000, 0xE2E33000, 0xEBFFFFFE, 0xE3140101, 0x0A000001, 0xE2700000, 0xE2E11000, 0xE3140102,
               0x0A000001, 0xE2722000, 0xE2E33000, 0xE8BD8010}}},
         {40}},
    };
    // clang-format on
    return patterns[static_cast<size_t>(routine)];
}

bool matches_at(const GuestModule& module, u32 address, const NativePattern& pattern) {
    for (const KnownWords& known : pattern.known) {
        for (u32 i = 0; i < known.words.size(); ++i) {
            const u32 offset = known.offset + 4 * i;
            const u32 difference = module.word(address + offset) ^ known.words[i];
            if (difference == 0) continue;
            const bool is_branch = std::count(pattern.branches.begin(), pattern.branches.end(), offset) != 0;
            if (!is_branch || difference >> 24 != 0) return false;
        }
    }
    return true;
}

std::vector<u32> find_copies(const GuestModule& module, NativeRoutine routine) {
    const NativePattern& pattern = natives_pattern(routine);
    const u32 anchor = pattern.known[0].words[0];
    std::vector<u32> copies;
    for (u32 address = module.code_base; module.contains(address, pattern.length); address += 4)
        if (module.word(address) == anchor && matches_at(module, address, pattern)) copies.push_back(address);
    return copies;
}

/// The unsigned entry has no body of its own: each of its branches must land in the signed routine.
bool branches_into(const GuestModule& module, u32 entry, std::span<const NativeMatch> matches) {
    const std::vector<u32>& branches = natives_pattern(NativeRoutine::uidivmod).branches;
    return std::all_of(branches.begin(), branches.end(), [&](u32 offset) {
        const u32 target = entry + offset + 8 + sign_extend(bits(module.word(entry + offset), 0, 24), 24) * 4;
        return std::any_of(matches.begin(), matches.end(), [&](const NativeMatch& copy) {
            return copy.routine == NativeRoutine::idivmod &&
                   target - copy.address < natives_pattern(NativeRoutine::idivmod).length;
        });
    });
}

} // namespace

std::vector<NativeMatch> find_natives(const GuestModule& executable,
                                      const std::function<bool()>& keep_running) {
    using enum NativeRoutine;
    std::vector<NativeMatch> matches;
    for (const NativeRoutine routine : {uidivmod, idivmod, uldivmod, ldivmod})
        for (const u32 address : find_copies(executable, routine)) matches.push_back({address, routine, {}});
    if (matches.empty()) return matches;

    // A title has one copy of each, or a few.
    constexpr size_t enough = 48;
    matches.resize(std::min(matches.size(), enough));

    // Much of the long routines is not known here, so each copy must show what it does.
    DivisionTrials trials(executable);
    std::erase_if(matches, [&](NativeMatch& match) { return !keep_running() || !trials.measure(match); });
    std::erase_if(matches, [&](const NativeMatch& match) {
        return match.routine == uidivmod && !branches_into(executable, match.address, matches);
    });

    std::stable_sort(matches.begin(), matches.end(),
                     [](const NativeMatch& a, const NativeMatch& b) { return a.address < b.address; });
    return matches;
}

std::string write_natives(std::span<const NativeMatch> matches) {
    std::string text = "/* the C library's divisions, run on the host, see natives. */\n\n"
                       "#include \"overrides.h\"\n\n"
                       "/* a host sets this to 0 to have the library's own code run instead. */\n"
                       "RECOMP_EXPORT uint8_t recomp_natives = 1;\n";
    for (const NativeMatch& match : matches) {
        text += fmt::format("\nRECOMP_OVERRIDE(0x{0:08X}) {{\n"
                            "    static const uint16_t costs[] = {{{2}}};\n"
                            "    RECOMP_NATIVE(0x{0:08X}u, {1}, costs, RECOMP_ORIGINAL(0x{0:08X}));\n"
                            "}}\n",
                            match.address, natives_pattern(match.routine).name, fmt::join(match.costs, ", "));
    }
    return text;
}

} // namespace recompiler
