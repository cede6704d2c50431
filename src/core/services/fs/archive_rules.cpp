/*
 * Holds what sets the archives apart: where each lies on the host, whether opening makes it, and
 * which result codes its failures give. `find_archive_rules` looks an archive up by its id in a
 * constant table. The folder functions work out a path from the user folder, the program id and
 * the archive path, and keep no state.
 */
#include "core/services/fs/archive_rules.h"

#include <algorithm>

#include "core/services/fs/guest_path.h"
#include "core/services/fs/host_paths.h"

namespace core {

namespace {

using Path = std::filesystem::path;
using ArchivePath = std::span<const u8>;

// Word 1 is the lower half and word 2 the upper: 0x123 and 4 give 0x400000123.
u64 extra_data_id(ArchivePath path) {
    return path_word(path, 1) | path_word(path, 2) << 32;
}

// An entry of the wrong kind gives the same code as a missing one, so a title cannot tell the two
// apart.
constexpr EntryResults save_results{
    .no_such_file{0xC8804470},
    .no_such_directory{0xC8804471},
    .file_exists{0xC82044B4},
    .directory_exists{0xC82044B9},
    .directory_not_empty{0xC92044F0},
    .opened_directory = fs_result::unsupported,
    .not_a_file{0xC8804470},
    .not_a_directory{0xC8804471},
    .no_place_to_move_to = fs_result::host_failure,
    .disk_full = fs_result::host_failure,
};

// Unlike the save archives, the card has one code for a missing file or directory, and another
// that covers a wrong kind, an opened directory and a directory that is not empty.
constexpr EntryResults card_results{
    .no_such_file{0xC8804478},
    .no_such_directory{0xC8804478},
    .file_exists{0xC82044BE},
    .directory_exists{0xC82044BE},
    .directory_not_empty{0xC92044FA},
    .opened_directory{0xC92044FA},
    .not_a_file{0xC92044FA},
    .not_a_directory{0xC92044FA},
    .no_place_to_move_to{0xC8804478},
    .disk_full{0xC86044D2},
};

constexpr ArchiveRules archives[] = {
    {.id = ArchiveId::self_ncch},
    {.id = ArchiveId::ncch},
    {.id = ArchiveId::save_data,
     .folder = [](const Path& user_dir, u64 program_id,
                  ArchivePath) { return savedata_dir(user_dir, program_id); },
     .not_made = fs_result::not_formatted,
     .entries = save_results},
    {.id = ArchiveId::extra_data,
     .folder = [](const Path& user_dir, u64,
                  ArchivePath path) { return extdata_dir(user_dir, extra_data_id(path), false); },
     .not_made = fs_result::no_such_archive,
     .entries = save_results},
    {.id = ArchiveId::shared_extra_data,
     .folder = [](const Path& user_dir, u64,
                  ArchivePath path) { return extdata_dir(user_dir, extra_data_id(path), true); },
     .not_made = fs_result::not_formatted,
     .entries = save_results},
    {.id = ArchiveId::system_save_data,
     .folder =
         [](const Path& user_dir, u64, ArchivePath path) {
             // Here word 0 is the upper half, unlike in `extra_data_id`: 1 and 0x10 give
             // 0x100000010.
             return system_save_dir(user_dir, path_word(path, 0) << 32 | path_word(path, 1));
         },
     .not_made = fs_result::not_formatted,
     .entries = save_results},
    {.id = ArchiveId::sd_card,
     .folder = [](const Path& user_dir, u64, ArchivePath) { return sd_card_dir(user_dir); },
     .made_by_opening = true,
     .ignores_case = true,
     .entries = card_results},
};

} // namespace

const ArchiveRules* find_archive_rules(ArchiveId id) {
    // Both ids of the card share one set of rules, so the returned `id` can differ from the one
    // asked for.
    if (id == ArchiveId::sd_card_for_writing) id = ArchiveId::sd_card;
    const auto found = std::ranges::find(archives, id, &ArchiveRules::id);
    // The pointer leads into the constant table, so it stays valid and the caller does not free
    // it. An unknown id gives null.
    return found == std::end(archives) ? nullptr : found;
}

} // namespace core
