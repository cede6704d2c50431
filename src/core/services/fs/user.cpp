// "fs:USER": its table, and the commands that name a file or directory in an archive.
#include <algorithm>

#include "core/guest_time.h"
#include "core/ipc/answers.h"
#include "core/saves/save_keeper.h"
#include "core/services/fs/archives.h"
#include "core/services/fs/guest_path.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/host_paths.h"
#include "core/services/fs/log.h"
#include "core/services/fs/rom_archives.h"
#include "core/services/fs/sessions.h"

#include "core/system.h"

namespace core {

namespace {

/// A path's type and size are neighbours; its address stands among the translate words.
GuestPath path_in(CommandBuffer request, u32 type_word, u32 address_word) {
    // For OpenFile, with 4 and 9, the type is word 4, the size word 5 and the address word 9. The
    // type is taken as the title gave it, without a check here.
    return {PathType{request[type_word]}, request[type_word + 1], request[address_word]};
}

std::string path_text(CommandBuffer request, u32 type_word, u32 address_word) {
    return read_fs_path(request.memory, path_in(request, type_word, address_word));
}

/// Runs an operation of host_archive.h on the folder of an open archive.
template <class Operation, class... Arguments>
auto in_archive(const FsService& service, u64 handle, Operation operation, const Arguments&... arguments)
    -> std::invoke_result_t<Operation, HostFolder, Arguments...> {
    // A handle that is not found ends the call here with its error, so the operation runs only on
    // the folder of an open archive. The operation must return an outcome that can carry that
    // error.
    const auto folder = find_archive(service, handle);
    TRY(folder);
    return operation(*folder, arguments...);
}

FsOutcome<OpenFile> open_host_file(System& system, const HostFolder& folder, GuestPath path, u32 flags) {
    constexpr u32 create_flag = 4;
    std::string text = read_fs_path(system.memory, path);
    // Of the flags, only bit 2 matters here: 6 (4 + 2) lets a missing file be made, 3 does not.
    // The other bits just reach the log.
    auto file = host_archive_open_file(folder, text, (flags & create_flag) != 0);
    fs_log.debug("fs: open '{}' (flags 0x{:X}) -> {}", text, flags, outcome_text(file));
    // This has to come before `TRY`, which leaves the function on a failure, and the player would
    // then hear nothing of it. The text is moved out last, as the log line still needs it.
    tell_if_host_failed(system, code_of(file));
    TRY(file);
    return OpenFile{std::move(text), std::move(*file)};
}

FsOutcome<OpenFile> open_in(System& system, const OpenArchive& archive, GuestPath path, u32 flags) {
    // A root marks an archive that can be written, and its files are the host's. Without one the
    // file comes from `open_rom_archive`; if that gives nothing, the title is told that there is
    // no such content.
    if (archive.root)
        return open_host_file(system, {*archive.root, archive.id, system.fs.keeper.get()}, path, flags);
    if (auto file = open_rom_archive(system, archive, path)) return std::move(*file);
    return fs_result::no_such_content;
}

void open_file(System& system, CommandBuffer request) {
    // Words 2 and 3 are the archive's handle, 4 and 5 the path's type and size, 6 the flags and 9
    // the path's address. An unknown handle is answered before the path is read.
    const auto archive = system.fs.archives.find(request.wide(2));
    if (archive == system.fs.archives.end()) return reply_result(request, fs_result::unknown_handle);
    reply_with_file(system, request, open_in(system, archive->second, path_in(request, 4, 9), request[6]));
}

void open_file_directly(System& system, CommandBuffer request) {
    // Two paths share this request: the archive's has its size in word 4 and its address in word
    // 10, the file's starts at word 5 with its address in word 12. The archive is located for this
    // one request and does not enter the table of open archives, so the title has no handle to
    // close afterwards.
    const std::vector<u8> archive_path = read_archive_path(system.memory, request[4], request[10]);
    const auto archive = locate_archive(system, ArchiveId{request[2]}, archive_path);
    if (!archive) return reply_result(request, archive.error());
    reply_with_file(system, request, open_in(system, *archive, path_in(request, 5, 12), request[7]));
}

// One body serves three commands. The options are fixed in the command table and follow the path
// as further arguments: DeleteDirectory passes false, DeleteTree true, and DeleteFile none. The
// command's number in the log tells the three apart.
template <auto operation, auto... options> void delete_entry(System& system, CommandBuffer request) {
    const std::string path = path_text(request, 4, 7);
    const auto outcome = in_archive(system.fs, request.wide(2), operation, path, options...);
    fs_log.debug("fs: delete '{}' (command 0x{:04X}) -> {}", path, request.command, outcome_text(outcome));
    tell_if_host_failed(system, code_of(outcome));
    reply_result(request, code_of(outcome));
}

/// A folder that is made or renamed can change where a link leads, and an open file may have been reached
/// through that link. A file whose path now leads out of its archive is closed for good.
void drop_files_led_out(System& system) {
    for (auto& [id, file] : system.fs.files) {
        // Files that come from an image or from memory have no host path and are passed over.
        auto* const host = std::get_if<file_source::HostFile>(&file.source);
        // Only the path is cleared. The entry stays in the table, so the title's session still
        // finds its id and can close it, while a host file with an empty path never opens again.
        if (host && !rebase_host_path(host->path, system.fs.user_dir, system.kernel.program_id))
            host->path.clear();
    }
}

template <auto operation> void rename_entry(System& system, CommandBuffer request) {
    const std::string from = path_text(request, 4, 11);
    const std::string to = path_text(request, 8, 13);
    const auto outcome = in_archive(system.fs, request.wide(2), operation, from, to);
    fs_log.debug("fs: rename '{}' -> '{}' -> {}", from, to, outcome_text(outcome));
    tell_if_host_failed(system, code_of(outcome));
    // This runs whatever the outcome was, and before the reply, so the title cannot use a file by
    // a path that the rename has led elsewhere.
    drop_files_led_out(system);
    reply_result(request, code_of(outcome));
}

void create_file(System& system, CommandBuffer request) {
    const std::string path = path_text(request, 4, 10);
    // The size is a 64-bit number in words 7 and 8. It is also handed to `tell_if_host_failed`, so
    // that the player can be told how much could not be saved.
    const u64 size = request.wide(7);
    const auto outcome = in_archive(system.fs, request.wide(2), host_archive_create_file, path, size);
    fs_log.debug("fs: create file '{}' of 0x{:X} bytes -> {}", path, size, outcome_text(outcome));
    tell_if_host_failed(system, code_of(outcome), size);
    reply_result(request, code_of(outcome));
}

void create_directory(System& system, CommandBuffer request) {
    const std::string path = path_text(request, 4, 8);
    const auto outcome = in_archive(system.fs, request.wide(2), host_archive_create_dir, path);
    fs_log.debug("fs: create directory '{}' -> {}", path, outcome_text(outcome));
    tell_if_host_failed(system, code_of(outcome));
    // A new folder can stand where an open file's path leads through, hence the same check as
    // after a rename.
    drop_files_led_out(system);
    reply_result(request, code_of(outcome));
}

void open_directory(System& system, CommandBuffer request) {
    const std::string path = path_text(request, 3, 6);
    auto entries = in_archive(system.fs, request.wide(1), host_archive_open_dir, path);
    // On a failure the reply goes out before anything is registered, so no entry is left without a
    // session to close it.
    if (!entries) {
        fs_log.debug("fs: directory '{}' -> {}", path, debug_text(entries.error()));
        return reply_result(request, entries.error());
    }
    fs_log.debug("fs: opened directory '{}' ({} entries)", path, entries->size());
    // The whole listing is moved into the table now, and what the title makes or deletes later
    // does not change it. The entry must exist before its session, which finds the listing by this
    // id.
    const u32 id = register_open_file(system.fs, DirectoryListing{.entries = std::move(*entries)});
    reply_handle(request, new_directory_session(system.kernel, id));
}

// An unknown handle counts as "no save data", so `control_archive` commits nothing for it.
bool is_save_data(const FsService& service, u64 handle) {
    const auto archive = service.archives.find(handle);
    return archive != service.archives.end() && archive->second.id == ArchiveId::save_data;
}

/// A title may commit large files again and again. Time must pass for it while the computer copies them.
void wait_for_last_commit(System& system, u64 large_size) {
    constexpr u64 ns_per_byte = 1;
    if (large_size == 0) return;
    const u64 now = system.cpu.cycles, duration = ns_to_ticks(ns_per_byte * large_size);
    u64& busy_until = system.fs.host_busy_until;
    // The caller waits for the commit before, not for its own. With 2 MiB, about 2.1 ms, a first
    // commit starts now and returns at once; a second right after it sleeps until those 2.1 ms are
    // over and books another 2.1 ms. The upper bound keeps the wait within this commit's own
    // duration, however far ahead `busy_until` lies. `std::clamp` needs that bound to be no
    // earlier than `now`.
    const u64 start = std::clamp(busy_until, now, time_after(now, duration));
    busy_until = time_after(start, duration);
    if (start > now) system.kernel.sleep_until(start);
}

/// Titles commit their save data with this. They also ask when a file was changed, and get the same answer
/// for every file: a title must run alike whatever the computer's clock says.
void control_archive(System& system, CommandBuffer request) {
    constexpr u32 commit = 0, get_time_of_change = 1;
    SaveKeeper* const keeper = system.fs.keeper.get();
    // Three things must hold for a commit: the action in word 3, a keeper, which a console without
    // a title lacks, and a handle to save data. Otherwise the request still gets a success.
    const bool commits = request[3] == commit && keeper && is_save_data(system.fs, request.wide(1));
    const TitleSave* const save = commits ? keeper->save() : nullptr;
    // Measured before the commit, while the changes are still outstanding. The limit handed over
    // is 1 MiB; a size of 0 means that `wait_for_last_commit` returns at once.
    const u64 large_size = save ? save->size_of_changed(1 << 20) : 0;
    if (commits && !keeper->commit()) return reply_result(request, fs_result::host_failure);
    constexpr std::array<u8, sizeof(u64)> start_of_2000{};
    if (request[3] == get_time_of_change)
        request.memory.write_bytes(request[9],
                                   std::span(start_of_2000).first(std::min<size_t>(request[5], sizeof(u64))));
    // The buffers' words are handed back as they came. The reply is written before the wait, so
    // the answer is already there when the thread wakes up.
    reply(request, fs_result::success, {}, {request[6], request[7], request[8], request[9]});
    wait_for_last_commit(system, large_size);
}

void set_priority(System& system, CommandBuffer request) {
    system.fs.priority = request[1];
    reply_success(request);
}

void get_priority(System& system, CommandBuffer request) {
    reply_words(request, {system.fs.priority});
}

/// A cartridge image is in the card slot. Whatever was bought online lies on the SD card.
MediaType medium_of(const LoadedTitle& title) {
    // Without a game the test stops at the null pointer, and the answer is the SD card.
    return title.game && fs::is_ncsd(title.game->image->bytes()) ? MediaType::game_card : MediaType::sd_card;
}

void get_own_medium(System& system, CommandBuffer request) {
    reply_words(request, {static_cast<u32>(medium_of(system.title))});
}

void get_launch_info(System& system, CommandBuffer request) {
    reply_long(request, system.kernel.program_id, {static_cast<u32>(medium_of(system.title)), 0});
}

// A fixed 512 MiB, as the low and the high word of a 64-bit number. It does not follow the host's
// disk, so a write can still fail although the title saw room for it.
constexpr auto free_space = answer<512 << 20, 0>;
/// The sizes of a sector and a cluster, and how many clusters there are and are free.
constexpr auto medium_size = answer<512, 0x4000, 0x80000, 0x80000>;
/// The same as two 64-bit counts of clusters, and the size of a cluster.
constexpr auto extra_data_size = answer<0x80000, 0, 0x80000, 0, 0x4000>;

// clang-format off
constexpr Command commands[] = {
    {0x0802, "OpenFile",          open_file},
    {0x0803, "OpenFileDirectly",  open_file_directly},
    {0x0804, "DeleteFile",        delete_entry<host_archive_delete_file>},
    {0x0805, "RenameFile",        rename_entry<host_archive_rename_file>},
    {0x0806, "DeleteDirectory",   delete_entry<host_archive_delete_dir, false>},
    {0x0807, "DeleteTree",        delete_entry<host_archive_delete_dir, true>},
    {0x0808, "CreateFile",        create_file},
    {0x0809, "CreateDirectory",   create_directory},
    {0x080A, "RenameDirectory",   rename_entry<host_archive_rename_dir>},
    {0x080B, "OpenDirectory",     open_directory},
    {0x080C, "OpenArchive",       archive_command::open},
    {0x080D, "ControlArchive",    control_archive},
    {0x080E, "CloseArchive",      archive_command::close},
    {0x080F, "FormatOwnSaveData", archive_command::format_own_save_data},
    {0x0812, "GetFreeSpace",      free_space},
    {0x0830, "CreateExtraData",   archive_command::create_extra_data_by_word},
    {0x0835, "DeleteExtraData",   archive_command::delete_extra_data_by_word},
    {0x0845, "GetFormatInfo",     archive_command::get_format_info},
    {0x084C, "FormatSaveData",    archive_command::format_save_data},
    {0x0851, "CreateExtraData",   archive_command::create_extra_data},
    {0x0852, "DeleteExtraData",   archive_command::delete_extra_data},
    {0x0862, "SetPriority",       set_priority},
    {0x0863, "GetPriority",       get_priority},

    {0x0801, "", acknowledge},
    {0x0813, "", answer<0>},
    {0x0814, "", medium_size},
    {0x0815, "", medium_size},
    {0x0817, "", answer<true>},
    {0x0818, "", answer<true>},
    {0x0821, "", answer<true>},
    {0x082F, "GetLaunchInfo", get_launch_info},
    {0x083D, "", answer<true>},
    {0x0840, "", acknowledge},
    {0x0849, "", medium_size},
    {0x0854, "GetExtraDataSize", extra_data_size},
    {0x085A, "", acknowledge},
    {0x085D, "", acknowledge},
    {0x0861, "", acknowledge},
    {0x0868, "GetOwnMedium", get_own_medium},
    {0x086E, "", acknowledge},
    {0x086F, "", answer_zeros<4>},
};
// clang-format on

} // namespace

bool fs_user_handle(System& system, CommandBuffer request, u32 header) {
    // The table decides what is answered. Entries without a name work like the others.
    return run_command(commands, system, request, header);
}

} // namespace core
