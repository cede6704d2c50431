/*
 * Turns an archive's id and path into a folder of the host or a place in a title's image, and
 * carries out the commands on whole archives. Opening looks up the archive's rules, works out and
 * prepares the folder or refuses, and files the result in the service's table under a new handle,
 * which find_archive later turns back into a folder. Formatting and creating lay out a folder, and
 * the format query reads back what was stored or falls back on defaults. Opening and that query
 * share one test for archives that count as present although their folder is missing.
 */
#include "core/services/fs/archives.h"

#include "base/bytes.h"
#include "base/files.h"
#include "core/services/dsp/firmware_file.h"
#include "core/services/fs/archive_rules.h"
#include "core/services/fs/guest_path.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/host_entries.h"
#include "core/services/fs/host_paths.h"
#include "core/services/fs/log.h"
#include "core/services/fs/sessions.h"

#include "core/system.h"

namespace core {

namespace {

using Path = std::filesystem::path;

// Titles give an archive's size in blocks while FormatInfo holds bytes, so 256 blocks become
// 131072.
constexpr u32 block_size = 512;
/// The shared extra data in which the console counts its play coins.
constexpr u32 coin_archive = 0xF000000B;

// Words 0 and 1 are the low and high half of one number: 0x00000001 and 0x00040000 give
// 0x0004000000000001. With fewer than twelve bytes there is no result, and locate_archive still
// opens the archive, with its ncch_path empty.
std::optional<NcchPath> read_ncch_path(std::span<const u8> path) {
    if (path.size() < 3 * sizeof(u32)) return std::nullopt;
    return NcchPath{path_word(path, 0) | path_word(path, 1) << 32,
                    static_cast<MediaType>(path_word(path, 2))};
}

Path own_savedata_dir(const System& system) {
    return savedata_dir(system.fs.user_dir, system.kernel.program_id);
}

// Without a folder function there is nothing on the host to check or to format, and callers have
// to handle the empty result.
std::optional<Path> archive_host_dir(const System& system, const ArchiveRules& rules,
                                     std::span<const u8> path) {
    if (!rules.folder) return std::nullopt;
    return rules.folder(system.fs.user_dir, system.kernel.program_id, path);
}

/// A title that has this archive open, or had its save data open in the state that was loaded, must not be
/// told that there is none.
bool is_taken_for_granted(const FsService& service, ArchiveId id, const Path& folder) {
    if (id == ArchiveId::save_data && service.save_archive_was_open) return true;
    // Folders are compared rather than ids, so archives of one kind with different paths are kept
    // apart. An open archive without a root matches no folder.
    return std::ranges::any_of(service.archives,
                               [&](const auto& entry) { return entry.second.root == folder; });
}

FsOutcome<> create_coin_archive(const Path& folder) {
    constexpr u32 magic = 0x4F00;
    constexpr u32 coins = 42;
    // Puts 29 in the top byte, 12 in the next and 2014 in the low half, which gives 0x1D0C07DE.
    constexpr u32 last_counted_on = 29 << 24 | 12 << 16 | 2014;
    std::vector<u8> bytes;
    for (const u32 word : {magic, coins, 0u, 0u, last_counted_on}) base::append(bytes, word);

    // The folder has to be laid out before the file can go into it. If that fails, TRY hands the
    // error on and no file is written.
    TRY(host_archive_format({folder}, {}));
    if (!base::write_file(folder / "gamecoin.dat", bytes)) return fs_result::not_formatted;
    return {};
}

// A folder that exists is enough to open an archive. The steps after that deal with a missing one,
// and their order matters: the coin archive first, then archives that opening makes, then those
// taken for granted, and last the refusal with the archive's own code.
FsOutcome<> open_host_archive_root(const FsService& service, const ArchiveRules& rules,
                                   std::span<const u8> path, const Path& folder) {
    if (host_entry::is_folder(service.keeper.get(), folder)) return {};
    // Only this one path of the shared extra data is made here, file included. Its other paths go
    // on to the general rules below.
    if (rules.id == ArchiveId::shared_extra_data && path_word(path, 1) == coin_archive)
        return create_coin_archive(folder);
    if (rules.made_by_opening && base::create_folders(folder)) provide_firmware_file(folder);
    if (rules.made_by_opening || is_taken_for_granted(service, rules.id, folder)) return {};
    return rules.not_made;
}

/// In the request, the size in blocks comes first, then the two counts, and three words after those the flag.
FormatInfo requested_format(CommandBuffer request, u32 first_word) {
    // Read from word 1, the size is in word 1, the counts in 2 and 3 and the flag in 6; read from
    // word 4, they are in 4, 5, 6 and 9. Only the low byte of the flag's word counts.
    return {.total_size = request[first_word] * block_size,
            .directories = request[first_word + 1],
            .files = request[first_word + 2],
            .duplicate_data = bits(request[first_word + 5], 0, 8) != 0};
}

// A stored format comes first, so the defaults never hide a real one. Empty means that the title
// is told the archive is not formatted.
std::optional<FormatInfo> find_format_info(const System& system, const ArchiveRules& rules,
                                           std::span<const u8> path) {
    const auto folder = archive_host_dir(system, rules, path);
    if (!folder) return std::nullopt;
    SaveKeeper* const keeper = system.fs.keeper.get();
    if (const auto stored = read_format_info({*folder, rules.id, keeper})) return stored;
    // A save that the player has copied in lacks its format file. It counts as formatted, since the title
    // would wipe it otherwise.
    const bool was_copied_in =
        rules.id == ArchiveId::save_data && !host_entry::list(keeper, *folder).value_or({}).empty();
    if (was_copied_in || is_taken_for_granted(system.fs, rules.id, *folder))
        return default_format_info(*folder);
    return std::nullopt;
}

/// The reply hands the icon's buffer back.
void make_extra_data(System& system, CommandBuffer request, u64 id, u32 icon_word) {
    // Read for the log line alone; nothing of it is stored.
    const std::vector<u8> description = read_archive_path(system.memory, 3 * sizeof(u32), request.address(1));
    const Path folder = extdata_dir(system.fs.user_dir, id, false);
    // Extra data that is already there is not formatted again, and the title is told of success.
    // Both forms of the command keep the counts in words 5 and 6; only the id and the icon's words
    // differ.
    const FsOutcome<> outcome =
        base::is_folder(folder)
            ? FsOutcome<>{}
            : host_archive_format({folder}, {.directories = request[5], .files = request[6]});
    fs_log.debug("fs: create extra data {} -> {}", byte_list_text(description), outcome_text(outcome));
    reply(request, code_of(outcome), {}, {request[icon_word], request[icon_word + 1]});
}

// The folder must be worked out with the same arguments as in make_extra_data, or what was created
// would not be found.
void remove_extra_data(System& system, CommandBuffer request, u64 id) {
    reply_result(request, code_of(host_archive_delete(extdata_dir(system.fs.user_dir, id, false))));
}

} // namespace

// More than a lookup: opening the root may create folders and files on the host.
FsOutcome<OpenArchive> locate_archive(System& system, ArchiveId id, std::span<const u8> path) {
    const ArchiveRules* rules = find_archive_rules(id);
    if (!rules) return fs_result::no_such_content;
    OpenArchive archive{.id = rules->id, .root = archive_host_dir(system, *rules, path)};
    if (archive.root) TRY(open_host_archive_root(system.fs, *rules, path, *archive.root));
    if (id == ArchiveId::ncch) archive.ncch_path = read_ncch_path(path);
    return archive;
}

// A handle that is not in the table and an open archive without a host folder get different codes.
// The service keeps ownership of the keeper that the result points to.
FsOutcome<HostFolder> find_archive(const FsService& service, u64 handle) {
    const auto found = service.archives.find(handle);
    if (found == service.archives.end()) return fs_result::unknown_handle;
    if (!found->second.root) return fs_result::unsupported;
    return HostFolder{*found->second.root, found->second.id, service.keeper.get()};
}

namespace archive_command {

void open(System& system, CommandBuffer request) {
    const u32 id = request[1];
    const std::vector<u8> path = read_archive_path(system.memory, request[3], request[5]);
    auto archive = locate_archive(system, ArchiveId{id}, path);
    if (!archive) {
        fs_log.debug("fs: archive 0x{:08X} {} -> {}", id, byte_list_text(path), debug_text(archive.error()));
        return reply_result(request, archive.error());
    }
    // The counter only goes up here, so a closed handle is not handed to a later archive.
    const u64 handle = ++system.fs.next_archive_handle;
    system.fs.archives[handle] = std::move(*archive);
    fs_log.debug("fs: opened archive 0x{:08X} -> {}", id, handle);
    reply_long(request, handle);
}

void close(System& system, CommandBuffer request) {
    // Erasing a handle that is not there does nothing, so closing twice succeeds as well.
    system.fs.archives.erase(request.wide(1));
    reply_success(request);
}

/// If another Morvek runs the same game, the player is told so at the start when there is a save, and
/// otherwise here, when the first one is made.
FsOutcome<> make_save_data(System& system, const FormatInfo& info) {
    SaveKeeper* const keeper = system.fs.keeper.get();
    const auto outcome = host_archive_format({own_savedata_dir(system), ArchiveId::save_data, keeper}, info);
    tell_if_host_failed(system, code_of(outcome));
    // The warning waits until the save has really been made. The keeper may be null, so it is
    // tested before it is asked.
    if (outcome && keeper && keeper->is_shared())
        tell_player(system.diagnostics, "Another Morvek is running this game with the same save data, and "
                                        "what one saves can replace what the other has saved.");
    return outcome;
}

// The request names no archive, so its format begins at word 1 already.
void format_own_save_data(System& system, CommandBuffer request) {
    reply_result(request, code_of(make_save_data(system, requested_format(request, 1))));
}

void format_save_data(System& system, CommandBuffer request) {
    const u32 id = request[1];
    const FormatInfo info = requested_format(request, 4);
    // Any other archive is refused before anything on the host is touched.
    const FsOutcome<> outcome =
        ArchiveId{id} == ArchiveId::save_data ? make_save_data(system, info) : fs_result::invalid_path;
    fs_log.debug("fs: format archive 0x{:08X} with {} -> {}", id, debug_text(info), outcome_text(outcome));
    reply_result(request, code_of(outcome));
}

void get_format_info(System& system, CommandBuffer request) {
    const u32 id = request[1];
    const ArchiveRules* rules = find_archive_rules(ArchiveId{id});
    const std::vector<u8> path = read_archive_path(system.memory, request[3], request[5]);
    const auto info = rules ? find_format_info(system, *rules, path) : std::nullopt;
    // The size goes back in bytes, although a request to format gives it in blocks.
    if (info)
        return reply_words(request, {info->total_size, info->directories, info->files, info->duplicate_data});
    fs_log.debug("fs: format info of archive 0x{:08X}: not formatted", id);
    reply_result(request, fs_result::not_formatted);
}

// The id fills words 2 and 3, and the icon's two words begin at 10.
void create_extra_data(System& system, CommandBuffer request) {
    make_extra_data(system, request, request.wide(2), 10);
}

void delete_extra_data(System& system, CommandBuffer request) {
    remove_extra_data(system, request, request.wide(2));
}

// The id is word 2 alone, widened to 64 bits, so it leads to the same folder as the longer form
// does for that number. The icon's words begin at 7.
void create_extra_data_by_word(System& system, CommandBuffer request) {
    make_extra_data(system, request, request[2], 7);
}

void delete_extra_data_by_word(System& system, CommandBuffer request) {
    remove_extra_data(system, request, request[2]);
}

} // namespace archive_command

} // namespace core
