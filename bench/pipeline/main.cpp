// bench_pipeline [IMAGE]: where a recompile spends its time. Discovery and the writing of C are timed on the
// image's code, repeated up to the size of a large title's; the C compiler's share on one of our own titles.
// Then it stops the work on the image at several moments, and tells how long the work still goes on.
// large_title.py makes an image of that size from real libraries.

#include <chrono>
#include <future>
#include <set>
#include <thread>

#include <sys/resource.h>

#include "base/environment.h"
#include "recompiler/build.h"
#include "recompiler/codegen/unit.h"
#include "recompiler/discover/classify.h"
#include "support/sandbox.h"

namespace {

using namespace recompiler;

constexpr size_t large_title_bytes = 8 << 20;

template <class Work> f64 seconds_for(Work work) {
    const auto started = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - started).count();
}

/// Branches are relative, so each copy calls into itself.
GuestModule enlarged(const GuestModule& module) {
    GuestModule large = module;
    while (!module.code.empty() && large.code.size() < large_title_bytes) {
        const u32 shift = static_cast<u32>(large.code.size());
        large.code.insert(large.code.end(), module.code.begin(), module.code.end());
        for (const Seed& seed : module.seeds) large.seeds.push_back({seed.value + shift, seed.kind});
    }
    return large;
}

ControlClass classify(const GuestModule& module, u32 address, bool thumb) {
    if (!thumb) return classify_arm(module.word(address), address);
    const bool has_second = module.contains(address + 2, 2);
    return classify_thumb(module.halfword(address), has_second, has_second ? module.halfword(address + 2) : 0,
                          address);
}

/// Follows every jump and call from the entry point on, and counts the places without code, which would be
/// interpreted.
size_t count_missing_code(const GuestModule& module, const FunctionMap& functions) {
    std::map<u32, u32> owners; // by entry, odd for Thumb
    for (const auto& [start, function] : functions)
        for (const u32 entry : function.entries) owners.try_emplace(entry | u32{function.thumb}, start);

    std::set<u32> reached, missing;
    std::vector<u32> pending;
    const auto reach = [&](u32 key) {
        const auto owner = owners.find(key);
        if (owner == owners.end())
            missing.insert(key);
        else if (reached.insert(owner->second).second)
            pending.push_back(owner->second);
    };
    reach(module.seeds.front().value);
    while (!pending.empty()) {
        const DiscoveredFunction& function = functions.at(pending.back());
        pending.pop_back();
        for (const u32 address : function.instructions) {
            const ControlClass control = classify(module, address, function.thumb);
            if (!module.contains(control.target)) continue;
            if (control.kind == ControlKind::Branch) reach(control.target | u32{function.thumb});
            if (control.kind == ControlKind::BranchExchangeImmediate)
                reach(control.target | u32{!function.thumb});
        }
    }
    return missing.size();
}

size_t peak_mib() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return static_cast<size_t>(usage.ru_maxrss) >> 10;
}

base::Result<void> time_own_work(const std::filesystem::path& path) {
    const auto title = read_title_image(path);
    TRY(title);
    const auto image = load_modules(*title);
    TRY(image);
    const GuestModule module = enlarged(image->front().module);

    DiscoveryResult found;
    const f64 discovery = seconds_for([&] { found = discover_functions(module); });
    size_t instructions = 0;
    for (const auto& [start, function] : found.functions) instructions += function.instructions.size();
    fmt::print("discovery  {:5.2f} s  {:.1f} MiB of code, {} functions, {} instructions, {} MiB of memory\n",
               discovery, f64(module.code.size()) / (1 << 20), found.functions.size(), instructions,
               peak_mib());
    fmt::print("                    {} places that are called have no code\n",
               count_missing_code(module, found.functions));

    size_t files = 0, bytes = 0;
    const auto count = [&](const GeneratedFile& file) -> base::Result<void> {
        ++files;
        bytes += file.contents.size();
        return {};
    };
    const CodeUnit unit{module, found.functions};
    const f64 writing = seconds_for([&] { static_cast<void>(stream_unit({&unit, 1}, {}, count)); });
    fmt::print("writing C  {:5.2f} s  {} MiB in {} files, {} MiB of memory\n", writing, bytes >> 20, files,
               peak_mib());
    return {};
}

void time_stops(const std::filesystem::path& path) {
    constexpr int stops = 10;
    const TempFolder temp;
    const auto stop = std::make_shared<std::atomic<bool>>(false);
    const RecompileOptions options{.output_folder = temp.path, .stop = stop};
    const auto build = [&] {
        return seconds_for(
            [&] { static_cast<void>(build_sources(path, options, [](const RecompileProgress&) {})); });
    };
    const f64 whole = build();
    f64 longest = 0;
    for (int i = 0; i < stops; ++i) {
        *stop = false;
        std::future<f64> ended = std::async(std::launch::async, build);
        const f64 until_stop = whole * i / stops;
        std::this_thread::sleep_for(std::chrono::duration<f64>(until_stop));
        *stop = true;
        longest = std::max(longest, ended.get() - until_stop);
    }
    fmt::print("a stop     {:5.2f} s  at most, of {} in the {:.2f} s before compiling\n", longest, stops,
               whole);
}

base::Result<void> time_whole_build(const std::filesystem::path& path) {
    const TempFolder temp;
    f64 compiling = 0;
    const auto note = [&](const RecompileProgress& event) {
        if (const auto* built = std::get_if<Built>(&event)) compiling = built->elapsed.count();
    };
    base::Result<std::filesystem::path> library = base::Error{};
    const f64 whole = seconds_for([&] { library = recompile(path, {.output_folder = temp.path}, note); });
    TRY(library);
    fmt::print("a build    {:5.2f} s  {}, {:.1f} % of it in the C compiler\n", whole,
               base::path_to_text(path.filename()), 100 * compiling / whole);
    return {};
}

} // namespace

int main(int argc, char** argv) {
    const std::vector<std::string> args = base::program_arguments(argc, argv);
    const std::filesystem::path ours = title_file("variety.cxi");
    const std::filesystem::path image = args.empty() ? ours : base::text_to_path(args[0]);
    base::Result<void> result = time_own_work(image);
    if (result) time_stops(image);
    if (result) result = time_whole_build(ours);
    if (!result) fmt::print(stderr, "{}\n", result.error());
    return result ? 0 : 1;
}
