// libFuzzer's way into the one target that it is linked with.
#include "base/environment.h"
#include "base/files.h"
#include "base/log/log.h"
#include "fuzz/target.h"
#include "support/sandbox.h"

namespace {

/// Log lines contain parts of the input, so they are formatted as usual, and then dropped.
constexpr base::LogSink nowhere{base::LogLevel::debug, [](base::LogLevel, std::string_view) { return true; },
                                [](base::LogLevel, std::string_view, std::string_view) {}};

void fill_corpus(const std::filesystem::path& corpus, std::string_view name, FuzzTarget& target) {
    Seeds seeds = target.seeds();
    // Findings are numbered on after the seeds, so they serve as starting points too.
    for (const auto& finding : findings_of(name)) seeds.push_back(*base::read_file(finding));
    for (size_t i = 0; i < seeds.size(); ++i)
        promised(base::write_file(corpus / fmt::format("seed-{}", i), seeds[i]).ok(), "a seed is written");
}

// Built at the first call, in this order: the target's constructor must already see the variables
// that point into the temporary folder. Statics are destroyed in reverse, so the target goes
// before the folder.
FuzzTarget& the_target() {
    static const TempFolder home;
    static const ScopedVariable data("APPDATA", base::path_to_text(home / "data"));
    static const ScopedVariable cache("LOCALAPPDATA", base::path_to_text(home / "cache"));
    static const auto target = fuzz_targets().begin()->second();
    return *target;
}

} // namespace

// libFuzzer calls this before it reads its corpus, so seeds written here can still be picked up.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    FuzzTarget& target = the_target();
    base::set_log_sink(&nowhere);
    if (const auto corpus = base::environment_variable("MORVEK_FUZZ_CORPUS"))
        fill_corpus(base::text_to_path(*corpus), fuzz_targets().begin()->first, target);
    return 0;
}

// All inputs go to the same target, so feed must itself clear what an earlier one left.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    the_target().feed({data, size});
    return 0;
}
