/*
 * Moves the service's open archives and files to another user folder, gives open files and folders
 * their ids and kernel sessions, and hands each request to the handler that its session's name
 * calls for. register_open_file returns the id that new_file_session or new_directory_session then
 * puts into the session.
 */
#include "core/services/fs/service.h"

#include "base/files.h"
#include "base/text.h"
#include "core/kernel/kernel.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/host_entries.h"
#include "core/services/fs/host_paths.h"
#include "core/services/fs/sessions.h"

#include "core/system.h"

namespace core {

namespace {

Handle new_session(Kernel& kernel, std::string_view name, u32 id) {
    return kernel.create_object(ClientSession{std::string(name), id}, std::string(name)).handle;
}

std::optional<std::filesystem::path> rebind_root(const OpenArchive& archive,
                                                 const std::filesystem::path& user_dir, u64 program_id) {
    if (archive.id == ArchiveId::sd_card) return sd_card_dir(user_dir);
    if (archive.id == ArchiveId::save_data) return savedata_dir(user_dir, program_id);
    // Other archives are found from their old path. The place has to be the root of the same
    // archive, not something inside it.
    const auto place = rebase_host_path(*archive.root, user_dir, program_id);
    if (!place || place->is_inside || place->archive != archive.id) return std::nullopt;
    return place->path;
}

} // namespace

bool FsService::rebind_user_dir(u64 program_id) {
    bool all_placed = true;
    save_archive_was_open = false;
    for (auto& [handle, archive] : archives) {
        save_archive_was_open |= archive.id == ArchiveId::save_data;
        // An archive without a root has nothing to move and does not count as a failure. One that
        // finds no place loses its root, and the rest are still moved.
        if (!archive.root) continue;
        archive.root = rebind_root(archive, user_dir, program_id);
        all_placed &= archive.root.has_value();
    }
    for (auto& [id, file] : files) {
        auto* host = std::get_if<file_source::HostFile>(&file.source);
        if (!host) continue;
        // The new place is worked out first, because the old path is cleared next. A file that
        // finds no place stays in the list with an empty source.
        const auto place = rebase_host_path(host->path, user_dir, program_id);
        const bool is_placed = place && place->is_inside;
        *host = {};
        if (is_placed)
            *host = {.path = place->path,
                     .archive = place->archive,
                     .is_new_here = !host_entry::exists(keeper.get(), place->path),
                     .keeper = keeper.get()};
        all_placed &= is_placed;
    }
    return all_placed;
}

u32 register_open_file(FsService& service, OpenFile file) {
    service.files[++service.next_file_id] = std::move(file);
    return service.next_file_id;
}

u32 register_open_file(FsService& service, DirectoryListing listing) {
    // Files and folders are counted apart, so a file and a folder may both have id 3; the
    // session's name tells them apart.
    service.directories[++service.next_directory_id] = std::move(listing);
    return service.next_directory_id;
}

Handle new_file_session(Kernel& kernel, u32 file_id) {
    return new_session(kernel, file_session_name, file_id);
}

Handle new_directory_session(Kernel& kernel, u32 directory_id) {
    return new_session(kernel, directory_session_name, directory_id);
}

void tell_if_host_failed(System& system, ResultCode result, u64 size) {
    if (result != fs_result::host_failure) return;
    const std::filesystem::path& folder = system.fs.user_dir;
    // Without the user folder there is nothing to look into, so the player gets the general
    // message.
    const auto trouble = base::is_folder(folder) ? host_file_trouble({.path = folder}, size) : std::nullopt;
    tell_player(system.diagnostics,
                trouble.value_or(fmt::format("The game can't save everything in {}. The log says why.",
                                             base::lossy_utf8(base::path_to_text(folder)))));
}

bool fs_session_handle(System& system, CommandBuffer request, u32 header) {
    if (request.target.name == file_session_name) return fs_file_handle(system, request, header);
    if (request.target.name == directory_session_name) return fs_directory_handle(system, request, header);
    return fs_user_handle(system, request, header);
}

} // namespace core
