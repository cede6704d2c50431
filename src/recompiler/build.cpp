/*
 * Turns a title image into C sources and then into a native library. The sources need a fixed
 * order: overrides are gathered first, because their addresses become seeds for the discovery of
 * functions, and the functions found are then written out as C under a folder lock. The library is
 * linked under a temporary name and takes its final name only after it has been loaded once.
 * Failures travel up as results, and the stop flag is polled between and within the long steps.
 */
#include "recompiler/build.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "base/files.h"
#include "base/machine.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "recompiler/abi/library.h"
#include "recompiler/abi/library_seal.h"
#include "recompiler/codegen/unit.h"
#include "recompiler/discover/hints.h"
#include "recompiler/kept_overrides.h"
#include "recompiler/natives/natives.h"
#include "recompiler/overrides.h"
#include "recompiler/toolchain/compile.h"
#include "recompiler/toolchain/install.h"

namespace recompiler {
namespace {

using base::fail;
using base::path_to_text;
using base::Result;
using std::filesystem::path;

constexpr std::string_view hand_folder = "hand";
constexpr std::string_view lock_name = "build.lock";

// The callable holds its own share of the stop flag, so it stays valid apart from `options`. With
// a null flag it says to go on each time.
KeepRunning until_stopped(const RecompileOptions& options) {
    return [stop = options.stop] { return !stop || !*stop; };
}

/// Everything that takes the place of a title's function.
struct Overrides {
    std::vector<OverrideFile> hand_files;
    /// Those of the hand-written files, then those of the natives.
    std::vector<OverrideSpec> specs;
    // How many of `specs`, counted from the front, come from hand-written files. Progress reports
    // give this number, so the natives don't show up in it.
    size_t hand_written = 0;
    std::optional<std::string> natives_text;
};

// A folder that the caller names wins, with no test of whether it fits. The kept overrides of the
// installed library are used only if reuse was asked for and they still fit the code of `image`.
// If they don't, the run goes on without them and gives a warning.
std::optional<path> override_folder(const RecompileOptions& options, u64 program_id, const GuestImage& image,
                                    const ProgressCallback& progress) {
    const auto installed = contract::library_path(program_id);
    if (options.override_folder || !options.reuse_overrides || !installed) return options.override_folder;
    const path kept = kept_overrides(*installed);
    if (!base::is_folder(kept)) return std::nullopt;
    if (overrides_still_fit(kept, image)) return kept;
    progress(
        Message{fmt::format("The overrides in {} are left out, since an update or a mod has changed the code "
                            "that they replace.",
                            path_to_text(kept)),
                true});
    return std::nullopt;
}

// No folder gives an empty set and not a failure, so the later steps need no special case.
Result<Overrides> read_overrides(const std::optional<path>& folder) {
    if (!folder) return Overrides{};
    Result<std::vector<OverrideFile>> files = collect_overrides(*folder);
    TRY(files);

    Overrides overrides{.hand_files = std::move(*files)};
    for (const OverrideFile& file : overrides.hand_files)
        overrides.specs.insert(overrides.specs.end(), file.overrides.begin(), file.overrides.end());
    // Taken before `add_natives` appends its specs, or the natives would count as hand-written.
    overrides.hand_written = overrides.specs.size();
    return overrides;
}

// A spec that names no module is meant for the executable.
std::string_view module_of(const OverrideSpec& spec) {
    return spec.module ? *spec.module : executable_name;
}

// Has to run after the hand-written specs are in place, since a native gives way to one at the
// same address. The natives are written as C text, and that text is parsed like a hand-written
// file, so their specs come about in the same way as the others.
Result<void> add_natives(Overrides& overrides, const GuestModule& executable, const KeepRunning& go_on,
                         const ProgressCallback& progress) {
    std::vector<NativeMatch> natives = find_natives(executable, go_on);
    std::erase_if(natives, [&](const NativeMatch& native) {
        return std::any_of(overrides.specs.begin(), overrides.specs.end(), [&](const OverrideSpec& spec) {
            // The module has to match too: natives are searched for in the executable alone, and
            // another module's spec may carry the same number as its address.
            return module_of(spec) == executable_name && spec.address == native.address;
        });
    });
    if (natives.empty()) return {};

    overrides.natives_text = write_natives(natives);
    const Result<std::vector<OverrideSpec>> specs = parse_overrides(*overrides.natives_text);
    TRY(specs);
    overrides.specs.insert(overrides.specs.end(), specs->begin(), specs->end());
    progress(Message{fmt::format("{} of the C library's divisions run on the host", natives.size())});
    return {};
}

/// `image.size()` when the title has no such module.
size_t module_index(const GuestImage& image, const OverrideSpec& spec) {
    const auto has_name = [&](const NamedModule& each) { return each.name == module_of(spec); };
    // When nothing matches, the search gives `end()`, and its distance from `begin()` is the size.
    return static_cast<size_t>(std::find_if(image.begin(), image.end(), has_name) - image.begin());
}

// Makes each replaced address a start of a function before discovery runs. A module name that the
// title lacks fails here, which is what lets `check_overrides` index by module without testing
// again.
Result<void> seed_overrides(GuestImage& image, std::span<const OverrideSpec> specs) {
    for (const OverrideSpec& spec : specs) {
        const size_t index = module_index(image, spec);
        if (index == image.size()) return fail("the title has no module called {}", module_of(spec));
        std::vector<Seed>& seeds = image[index].module.seeds;
        // Each seed goes in front of those already there, so specs A and B for one module leave B,
        // A and then the earlier seeds.
        seeds.insert(seeds.begin(), {spec.address, StartKind::Override});
    }
    return {};
}

// Gives one result for each module, in the order of `image`. After a stop the results may be
// incomplete, so the caller has to ask again before it uses them.
std::vector<DiscoveryResult> discover_modules(GuestImage& image, u64 program_id,
                                              const RecompileOptions& options, base::WorkPool& pool,
                                              const ProgressCallback& progress) {
    const KeepRunning go_on = until_stopped(options);
    // Sized beforehand, so that each task writes to a slot of its own and the tasks need no lock.
    std::vector<DiscoveryResult> found(image.size());
    pool.parallel_for(image.size(), [&](size_t i) { found[i] = discover_functions(image[i].module, go_on); });
    if (!go_on()) return found;
    // Hints go to the first module only, and build on what discovery has already found there.
    const size_t hinted = gather_hints(program_id, image[0].module, found[0], options.output_folder, go_on);
    if (hinted != 0)
        progress(Message{fmt::format("{} of the places Morvek interpreted start new functions", hinted)});
    return found;
}

// Reports an override whose address has no entry, but doesn't fail: only a call to the original is
// lost.
void check_overrides(const GuestImage& image, std::span<const DiscoveryResult> found,
                     std::span<const OverrideSpec> specs, const ProgressCallback& progress) {
    for (const OverrideSpec& spec : specs) {
        if (has_entry(found[module_index(image, spec)].functions, spec.address)) continue;
        progress(Message{fmt::format("no code at 0x{:08X} for {} to replace, so it cannot call the original",
                                     spec.address, spec.override_name)});
    }
}

// The first module is the executable and gets no name; the others carry theirs.
std::vector<CodeUnit> units_of(const GuestImage& image, std::span<const DiscoveryResult> found) {
    std::vector<CodeUnit> units;
    for (size_t i = 0; i < image.size(); ++i)
        units.push_back(
            {image[i].module, found[i].functions, i == 0 ? std::nullopt : std::optional(image[i].name)});
    return units;
}

// Creates the folder and takes its lock, which passes into the result and is held for as long as
// that lives. Creating the deepest folder makes the outer one as well, and this has to come first
// because the lock file lies inside.
Result<WrittenSources> claim_folder(const path& folder, u64 program_id, bool with_hand_files) {
    const path deepest = with_hand_files ? folder / hand_folder : folder;
    if (const Result<void> made = base::create_folders(deepest); !made)
        return fail("could not create {}, {}", path_to_text(deepest), made.error());

    Result<std::optional<base::FileLock>> lock = base::FileLock::try_take(folder / lock_name);
    if (!lock) return fail("could not write {}, {}", path_to_text(folder / lock_name), lock.error());
    // Two layers of result: a failed outer one means the lock file could not be used, while an
    // empty inner one means that another run holds it.
    if (!*lock) return fail("another Morvek is recompiling it");
    return WrittenSources{.program_id = program_id, .folder = folder, .lock = std::move(**lock)};
}

/// Deletes the sources and objects, which take gigabytes for a large title. The compiler's log stays, as it
/// tells of a failure, and so does the lock, which is still held.
void clear_work_folder(const path& folder) {
    const Result<std::vector<path>> files = base::list_folder(folder);
    // Clearing is best effort. A folder that can't be listed, or a file that can't be removed,
    // doesn't change the outcome of the run.
    if (!files) return;
    for (const path& file : *files)
        if (file.filename() != build_log_name && file.filename() != lock_name)
            std::ignore = base::remove_tree(file);
}

// `name` is relative to the folder and may hold a subfolder, which must exist already. It joins
// the list for the compiler only once the file is on disk, and only if `compiled` is set, so
// headers are written without being listed.
Result<void> write_source(WrittenSources& sources, const std::string& name, std::string_view text,
                          bool compiled) {
    const path file = sources.folder / base::text_to_path(name);
    if (const Result<void> written = base::write_file(file, text); !written)
        return fail("could not write {}, {}", path_to_text(file), written.error());
    if (compiled) sources.c_files.push_back(name);
    return {};
}

// Writes code files as they are generated, so that their text need not all stay in memory, and
// then the files that `stream_unit` hands back at the end. A `std::logic_error` from the generator
// becomes an ordinary failure through the handler around the whole body.
Result<SourcesWritten> write_generated(WrittenSources& sources, std::span<const CodeUnit> units,
                                       const Overrides& overrides, base::WorkPool& pool,
                                       const KeepRunning& go_on) try {
    SourcesWritten written{.overrides = overrides.hand_written, .folder = sources.folder};
    // Changes the counters and the file list without a lock, so it relies on being called by one
    // thread at a time. A stop comes back as a failed write.
    const auto write = [&](const GeneratedFile& file) -> Result<void> {
        if (!go_on()) return fail("stopped");
        ++written.files;
        written.bytes += file.contents.size();
        return write_source(sources, file.name, file.contents, file.name.ends_with(".c"));
    };
    const Result<std::vector<GeneratedFile>> rest = stream_unit(units, overrides.specs, write, pool);
    TRY(rest);

    // The code files reach the disk first, but are listed last.
    const std::vector<std::string> code_files = std::exchange(sources.c_files, {});
    for (const GeneratedFile& file : *rest) TRY(write(file));
    // If b.c and c.c were streamed and a.c came back at the end, the list is now a.c, b.c, c.c.
    sources.c_files.insert(sources.c_files.end(), code_files.begin(), code_files.end());
    return written;
} catch (const std::logic_error& error) {
    return fail("could not generate the code, {}", error.what());
}

// Hand-written files go into their own subfolder, which keeps their names apart from the generated
// ones. `claim_folder` must have been told of them, or that subfolder doesn't exist.
Result<void> write_overrides(WrittenSources& sources, const Overrides& overrides) {
    for (const OverrideFile& file : overrides.hand_files)
        TRY(write_source(sources, fmt::format("{}/{}", hand_folder, path_to_text(file.path.filename())),
                         file.text, true));
    if (overrides.natives_text)
        TRY(write_source(sources, std::string(natives_file_name), *overrides.natives_text, true));
    return {};
}

Result<SourcesWritten> write_sources(WrittenSources& sources, std::span<const CodeUnit> units,
                                     const Overrides& overrides, base::WorkPool& pool,
                                     const KeepRunning& go_on) {
    // The counts are complete at this point, so the override files written next are not part of
    // them.
    Result<SourcesWritten> written = write_generated(sources, units, overrides, pool, go_on);
    TRY(written);
    TRY(write_overrides(sources, overrides));
    return written;
}

Result<path> build_library(const CompilerCommand& compiler, const WrittenSources& sources,
                           const RecompileOptions& options, const ProgressCallback& progress) {
    const KeepRunning go_on = until_stopped(options);
    // For a library named x.so, the linker's output is x.linked.so in the same folder.
    const path library = sources.folder / contract::library_file_name(sources.program_id);
    // The library of an earlier build may be in use, and stays until this one has proved good.
    const path linked = path(library).replace_extension(".linked") += library.extension();
    const auto started = std::chrono::steady_clock::now();
    // Returning false tells the compile step that the run has been stopped.
    const auto file_ended = [&](size_t done, size_t total) {
        progress(Compiled{done, total});
        return go_on();
    };
    // A file that is merely slow is passed on as its own event. One that was begun again becomes a
    // message, since its code will differ in speed.
    const auto file_is_slow = [&](const SlowFile& file) {
        if (!file.begun_again) return progress(file);
        progress(Message{fmt::format("the compiler did not come back from {}, and begins it again with the "
                                     "least options, so its functions will be slower",
                                     file.name)});
    };
    TRY(compile_and_link(compiler, sources.folder, sources.c_files, linked, {file_ended, file_is_slow},
                         options.low_priority, go_on));

    // A linker doesn't mind making a library for another system, or one that calls missing functions. Loading
    // it tells.
    const Result<void> sealed = contract::seal_library(linked);
    // A failed seal takes the same way out as a failed load, so in both cases the linked file is
    // removed and the earlier library stays.
    if (const Result<contract::LoadedCode> code = sealed ? contract::open_library(linked) : sealed.error();
        !code) {
        // An error in deleting is dropped, so that the caller hears why the load failed.
        std::error_code ignored;
        std::filesystem::remove(linked, ignored);
        return fail("could not load {}, {}", path_to_text(library), code.error());
    }
    if (const Result<void> moved = replace_library(linked, library); !moved)
        return fail("could not write {}, {}", path_to_text(library), moved.error());
    // The time also covers sealing, the trial load and the move into place.
    progress(Built{library, std::chrono::steady_clock::now() - started});
    return library;
}

Result<path> build_and_install(const CompilerCommand& compiler, const WrittenSources& sources,
                               const RecompileOptions& options, const ProgressCallback& progress) {
    const Result<path> built = build_library(compiler, sources, options, progress);
    TRY(built);
    // The last look at the stop flag. Once installing has begun, a stop no longer holds it up.
    if (!until_stopped(options)()) return fail("stopped");
    const Result<path> installed = install_library(*built, sources.program_id);
    TRY(installed);
    // With reuse on, the copy already kept is left alone. Otherwise this run's hand-written files
    // are handed over to be kept. The library is installed by now, so a failure here is only a
    // warning.
    if (!options.reuse_overrides)
        if (const auto kept = keep_overrides(*installed, *built, sources.overrides); !kept)
            progress(Message{fmt::format("could not keep the overrides, {}", kept.error()), true});
    progress(Installed{*installed});
    return installed;
}

} // namespace

Result<WrittenSources> build_sources(const path& image_path, const RecompileOptions& options,
                                     const ProgressCallback& progress) {
    const KeepRunning go_on = until_stopped(options);
    if (!go_on()) return fail("stopped");
    const Result<TitleImage> title = read_title_image(image_path);
    if (!title) return fail("could not load {}, {}", path_to_text(image_path), title.error());
    Result<GuestImage> image = load_modules(*title, options);
    if (!image) return fail("could not read the code, {}", image.error());

    // Hand-written files are read before natives are added, and both before seeding, as each step
    // uses the result of the one before.
    Result<Overrides> overrides =
        read_overrides(override_folder(options, title->program_id, *image, progress));
    TRY(overrides);
    TRY(add_natives(*overrides, image->front().module, go_on, progress));
    TRY(seed_overrides(*image, overrides->specs));
    if (!go_on()) return fail("stopped");

    // A running game draws with the shared pool, so work in the background gets a pool of its own.
    std::optional<base::WorkPool> own_pool;
    // With 8 usable cores the pool gets 6. With 1 or 2 it gets 0, as the maximum keeps the
    // unsigned subtraction from wrapping round.
    if (options.low_priority) own_pool.emplace(std::max(base::usable_cores(), 2u) - 2, true);
    base::WorkPool& pool = own_pool ? *own_pool : base::WorkPool::shared();
    const std::vector<DiscoveryResult> found =
        discover_modules(*image, title->program_id, options, pool, progress);
    if (!go_on()) return fail("stopped");
    check_overrides(*image, found, overrides->specs, progress);

    const path folder = options.output_folder.value_or(work_dir(title->program_id));
    // If another run holds the folder, this returns before any clearing, so that run's files are
    // not touched.
    Result<WrittenSources> sources = claim_folder(folder, title->program_id, !overrides->hand_files.empty());
    TRY(sources);
    const Result<SourcesWritten> written =
        write_sources(*sources, units_of(*image, found), *overrides, pool, go_on);
    // Half-written sources are cleared only from the default folder. One that the caller chose is
    // left as it is.
    if (!written && !options.output_folder) clear_work_folder(folder);
    TRY(written);
    progress(*written);
    // Moved only now, because writing the sources still needed the texts.
    sources->overrides = std::move(overrides->hand_files);
    return sources;
}

// Looks for the compiler first, so that a computer without one fails before the long work begins.
Result<path> recompile(const path& image, const RecompileOptions& options, const ProgressCallback& progress) {
    const KeepRunning go_on = until_stopped(options);
    const Result<CompilerCommand> compiler = find_compiler(options.compiler, go_on);
    // Asked before the compiler's result is looked at, so a search cut short is reported as a stop
    // and not as a missing compiler.
    if (!go_on()) return fail("stopped");
    TRY(compiler);
    const Result<WrittenSources> sources = build_sources(image, options, progress);
    TRY(sources);
    if (options.output_folder) return build_library(*compiler, *sources, options, progress);
    const Result<path> installed = build_and_install(*compiler, *sources, options, progress);
    // Runs whether or not the install worked. `sources` still holds the lock, so no second run can
    // be writing here meanwhile.
    clear_work_folder(sources->folder);
    return installed;
}

} // namespace recompiler
