/*
 * Fetches a Zig toolchain with the computer's own curl or wget and unpacks it with tar.
 * `fetch_zig` picks a downloader, takes a lock in the tools folder, and runs `Fetch::install`,
 * which tries the mirrors and then the release's site. An archive is unpacked once its size and
 * SHA-256 match those in `ZigRelease`. Downloads share one part file, so each must be used up
 * before the next begins. Unpacking happens in a scratch folder, and a rename puts the result in
 * place, which is why `find_zig` can go by the program's presence.
 */
#include "frontend/recompile/zig.h"

#include <algorithm>

#include "base/environment.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/log/log.h"
#include "base/sha.h"
#include "base/system_error.h"
#include "base/text.h"

namespace frontend {

namespace {

using namespace std::chrono_literals;
using base::fail;
using base::path_to_text;
using base::Result;
using recompiler::KeepRunning;
using std::filesystem::path;

constexpr base::Log logger{"morvek::zig"};

constexpr u64 max_mirror_list_size = 64 << 10;
// The archive's half hour is for each place tried, not for all of them together.
constexpr std::chrono::seconds mirror_list_time = 30s, archive_time = 1800s;

const char* program_of(Downloader downloader) {
    return downloader == Downloader::Curl ? "curl" : "wget";
}

base::Command run_downloader(Downloader downloader, const std::string& url, const path& output,
                             std::chrono::seconds limit) {
    // Runs in the output's folder: on Windows, some downloaders misread a path when the user's name in it has
    // letters of another language. The time limit is ours, because wget only limits how long the server is
    // silent, and then tries again.
    base::Command command{
        .program = program_of(downloader), .working_dir = output.parent_path(), .time_limit = limit + 5s};
    // curl is told the limit itself, so it gives up five seconds before the process is stopped, at
    // 30 s and not at 35, and can still say why. `-f` makes an HTTP error a failure instead of a
    // saved error page, and `-L` follows redirects. wget's limit is on silence: 60 s for the
    // archive, 30 s for the mirror list.
    if (downloader == Downloader::Curl)
        command.args = {"-fL",
                        "--silent",
                        "--show-error",
                        "--connect-timeout",
                        "20",
                        "--max-time",
                        fmt::to_string(limit.count()),
                        "-o"};
    else
        command.args = {"--quiet", "--timeout=20",
                        fmt::format("--read-timeout={}", std::min(limit, 60s).count()), "-O"};
    // Both lists end in the option that names the output, so the file's name must come first here.
    command.args.insert(command.args.end(), {path_to_text(output.filename()), url});
    return command;
}

/// Spreads the players over the mirrors.
void shuffle(std::vector<std::string>& mirrors) {
    const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
    // Must not be 0, because the shifts and xors below would leave a 0 as it is. A clock set
    // before 1970 counts as 0 and gives 1.
    u64 x = std::max(now, 0ns).count() + 1;
    // Fisher-Yates from the back: each round swaps one of the first `count` into the last of their
    // places. A list of none or one stays as it is.
    for (size_t count = mirrors.size(); count > 1; --count) {
        x ^= x << 13;
        x ^= x >> 7;
        x ^= x << 17;
        std::swap(mirrors[count - 1], mirrors[x % count]);
    }
}

Result<std::string> sha256_of(const path& file) {
    const auto opened = base::open_file(file, "rb");
    TRY(opened);
    base::Sha256 hash;
    std::array<u8, 8192> piece;
    while (const size_t count = std::fread(piece.data(), 1, piece.size(), opened->get()))
        hash.add(std::span(piece).first(count));
    // `fread` gives 0 at the end and on an error alike. Without this, a file read in part would
    // get a digest.
    if (std::ferror(opened->get())) return base::last_c_library_error();
    return base::digest_text(hash.digest());
}

/// The size of a file that another program is writing. Asked by the file's name, Windows may tell the size
/// that it had when it was last closed.
u64 size_so_far(const path& file) {
    const auto opened = base::open_file(file, "rb");
    // The downloader may not have made the file yet, which counts as nothing arrived.
    if (!opened || std::fseek(opened->get(), 0, SEEK_END) != 0) return 0;
    return std::max(std::ftell(opened->get()), 0L);
}

// Ignores failure, so it can be called whether or not there is something to remove.
void discard(const path& file_or_folder) {
    std::ignore = base::remove_tree(file_or_folder);
}

// The version in the name keeps another release's toolchain from being taken for this one.
path toolchain_folder(const ZigRelease& release, const path& tools_folder) {
    return tools_folder / fmt::format("zig-{}", release.version);
}

// One fetch's arguments and steps. It holds references, so it must not outlive the call that made
// it. `part_file` is built from members above it and must stay below them.
struct Fetch {
    const ZigRelease& release;
    const path& tools_folder;
    const std::function<void(f32)>& progress;
    const KeepRunning& keep_running;
    Downloader downloader;
    /// Whatever is downloaded arrives here.
    path part_file = tools_folder / fmt::format("{}.part", release.archive_name);

    /// Gives the size. A body that grows beyond `max_size` is broken off, which the size then shows.
    Result<u64> download(const std::string& url, std::chrono::seconds limit, u64 max_size,
                         const std::function<void(u64)>& arrived) const {
        // A leftover would count as bytes that have arrived.
        discard(part_file);
        base::Command command = run_downloader(downloader, url, part_file, limit);
        // Asked while the program runs. Besides cancelling, it drives the progress and enforces
        // `max_size`.
        command.keep_running = [&] {
            const u64 size = size_so_far(part_file);
            arrived(size);
            return size <= max_size && keep_running();
        };
        const auto run = base::run_process(command);
        if (!run) return fail("{} could not start, {}", program_of(downloader), run.error());
        // Comes before the ending is looked at: a cancel and an oversized body both stop the
        // program, and only the cancel is an error here.
        if (!keep_running()) return fail("cancelled");
        if (run->ending == base::Ending::TimedOut) return fail("{}", describe_ending(*run));
        if (!run->succeeded() && run->ending != base::Ending::Stopped)
            return fail("{}", base::is_utf8(run->errors) ? base::trim(run->errors) : "");
        return base::size_of_file(part_file);
    }

    std::vector<std::string> mirrors() const {
        const auto size = download(release.site + "/download/community-mirrors.txt", mirror_list_time,
                                   max_mirror_list_size, [](u64) {});
        // An oversized list comes back as a success with its size, so it needs its own check. An
        // empty result is no error; it leaves the release's own site to try.
        if (!size || *size > max_mirror_list_size) return {};
        const std::string list = base::lossy_utf8(base::read_text_file(part_file).value_or(""));
        std::vector<std::string> found;
        for (const std::string_view line : base::split_lines(list))
            if (base::trim(line).starts_with("https://")) found.emplace_back(base::trim(line));
        shuffle(found);
        return found;
    }

    // The expected size is also the most that may arrive, so a longer body is broken off. The size
    // is compared before the hash, which has to read the whole file.
    Result<void> download_checked(const std::string& url) const {
        const auto size = download(url, archive_time, release.archive_size, [&](u64 arrived) {
            progress(std::min(static_cast<f32>(arrived) / static_cast<f32>(release.archive_size), 1.0f));
        });
        TRY(size);
        if (*size != release.archive_size)
            return fail("{} bytes arrived, not {}", *size, release.archive_size);
        // The last report came while the downloader ran, and may have been short of the end.
        progress(1);
        const auto digest = sha256_of(part_file);
        TRY(digest);
        if (*digest != release.sha256) return fail("its SHA-256 is {}, not the one Morvek knows", *digest);
        return {};
    }

    Result<void> download_from_anywhere() const {
        std::vector<std::string> places = mirrors();
        // The release's own site comes last. It also keeps the list from being empty, so `last`
        // holds an error if every place fails.
        places.push_back(fmt::format("{}/download/{}", release.site, release.version));
        base::Error last;
        for (const std::string& place : places) {
            if (!keep_running()) break;
            // Cuts the slashes at the end: "mirror/zig//" and "mirror/zig" both become
            // "mirror/zig/" before the archive's name.
            const std::string url =
                fmt::format("{}/{}", place.substr(0, place.find_last_not_of('/') + 1), release.archive_name);
            logger.info("downloading Zig from {}", url);
            const Result<void> arrived = download_checked(url);
            if (arrived) return {};
            last = arrived.error();
            logger.warn("Zig from {}: {}", url, last);
        }
        // A cancelled download has failed as well, so this is asked again before the places get
        // the blame.
        if (!keep_running()) return fail("cancelled");
        return fail("could not download Zig, from {} or any of its mirrors, the last said {}",
                    release.site.substr(release.site.rfind('/') + 1), last);
    }

    // tar runs in the tools folder and gets bare names, as the downloader does. `-xJf` names xz
    // compression; for other archives, `-xf` leaves the format to tar.
    Result<void> unpack_into(const path& scratch) const {
        TRY(base::create_folders(scratch));
        const auto run = base::run_process(
            {.program = "tar",
             .args = {release.archive_name.ends_with(".tar.xz") ? "-xJf" : "-xf",
                      path_to_text(part_file.filename()), "-C", path_to_text(scratch.filename())},
             .working_dir = tools_folder,
             .keep_running = keep_running});
        if (!run) return fail("tar could not start, {}", run.error());
        if (run->ending == base::Ending::Stopped) return fail("cancelled");
        if (!run->succeeded()) return fail("tar could not unpack it");

        const auto entries = base::list_folder(scratch);
        TRY(entries);
        // Takes the first folder at the archive's top as the toolchain. Files beside it stay in
        // the scratch folder and go with it.
        const auto unpacked = std::ranges::find_if(*entries, base::is_folder);
        if (unpacked == entries->end()) return fail("the archive held no folder");
        // A folder can't be renamed onto one that has files in it, so an earlier toolchain goes
        // first. Both paths lie in the tools folder, so the rename need not copy.
        discard(toolchain_folder(release, tools_folder));
        return base::rename_file(*unpacked, toolchain_folder(release, tools_folder));
    }

    /// The toolchain appears in its place whole or not at all.
    Result<void> install() const {
        const path scratch = tools_folder / fmt::format("zig-{}.unpacking", release.version);
        // An interrupted unpacking may have left files, which would mix with the new ones.
        discard(scratch);
        Result<void> outcome = download_from_anywhere();
        if (outcome) outcome = unpack_into(scratch);
        // Both go after success and failure alike. After a success, the toolchain has already been
        // moved out of the scratch folder.
        discard(scratch);
        discard(part_file);
        return outcome;
    }
};

} // namespace

// Elsewhere nothing is offered, and `find_c_compiler` gives its error if it finds no compiler. The
// fields change together: version and archive name make the download's address, and a size or
// digest of another archive makes every download fail.
std::optional<ZigRelease> offered_zig_release() {
    if (!base::on_windows) return std::nullopt;
    // `show_recompile_prompt` tells its size too.
    return ZigRelease{.site = "https://ziglang.org",
                      .version = "0.17.0",
                      .archive_name = "zig-x86_64-windows-0.17.0.zip",
                      .archive_size = 100'268'137,
                      .sha256 = "b5663f69581dcf391293fbf16c06cb80d81d806545ce618b4d0bab7f0eb8c428"};
}

// curl is preferred. A program that can't start, fails, or runs out of time counts as absent, and
// so does one whose probe is cancelled.
Downloader pick_downloader(const KeepRunning& keep_running) {
    for (const Downloader downloader : {Downloader::Curl, Downloader::Wget}) {
        const auto run = base::run_process({.program = program_of(downloader),
                                            .args = {"--version"},
                                            .time_limit = recompiler::max_probe_time,
                                            .keep_running = keep_running});
        if (run && run->succeeded()) return downloader;
    }
    return Downloader::Neither;
}

// Looks for the file without running it. `cc` makes Zig act as a C compiler.
std::optional<recompiler::CompilerCommand> find_zig(const ZigRelease& release, const path& tools_folder) {
    const path program = toolchain_folder(release, tools_folder) / "zig.exe";
    if (!base::is_file(program)) return std::nullopt;
    return recompiler::CompilerCommand{program, {"cc"}};
}

Result<recompiler::CompilerCommand> fetch_zig(const ZigRelease& release, const path& tools_folder,
                                              const std::function<void(f32)>& progress,
                                              const KeepRunning& keep_running) {
    const Downloader downloader = pick_downloader(keep_running);
    if (downloader == Downloader::Neither)
        return fail("Morvek downloads with curl or wget, and this computer has neither");
    // The lock file lies in this folder, so the folder must exist first.
    if (const auto made = base::create_folders(tools_folder); !made)
        return fail("could not create {}, {}", path_to_text(tools_folder), made.error());

    // A second download would put its unchecked file in the place of the checked one.
    const auto lock = base::FileLock::try_take(tools_folder / "download.lock");
    TRY(lock);
    // An error in taking the lock has returned above; an empty result means that it is held
    // elsewhere. Once taken, it is held until this function returns.
    if (!*lock) return fail("another Morvek is downloading Zig");

    TRY((Fetch{release, tools_folder, progress, keep_running, downloader}.install()));
    // Looks it up as later runs do, so an archive with another layout fails here and not in the
    // build.
    if (auto zig = find_zig(release, tools_folder)) return std::move(*zig);
    return fail("Zig was unpacked but its zig program is missing");
}

} // namespace frontend
