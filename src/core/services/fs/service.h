// The file-system service: "fs:USER", and the sessions that it opens on files and directories. Saves and the
// SD card are folders below `user_dir`, and nothing outside it is ever changed; all else is read from the
// title's images. No file of the host stays open between two commands.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/ipc/ipc.h"

namespace fs {
class RomImage;
struct LayeredRomFs;
} // namespace fs

namespace core {

class SaveKeeper;

enum class ArchiveId : u32 {
    self_ncch = 3,
    save_data = 4,
    extra_data = 6,
    shared_extra_data = 7,
    system_save_data = 8,
    sd_card = 9,
    /// Opens as `sd_card`.
    sd_card_for_writing = 10,
    ncch = 0x2345678A,
};

enum class MediaType : u8 { nand, sd_card, game_card };

/// Whose files an archive of the id `ncch` holds.
struct NcchPath {
    u64 program_id = 0;
    MediaType media_type = MediaType::nand;
};

struct OpenArchive {
    ArchiveId id{};
    std::optional<NcchPath> ncch_path;
    /// The host folder of an archive that can be written.
    std::optional<std::filesystem::path> root;
};

namespace file_source {

struct ImageRange {
    std::shared_ptr<const fs::RomImage> image;
    u64 start = 0;
    /// As the image states it, so the file may reach past the image's end.
    u64 size = 0;
};

struct HostFile {
    /// Empty for a file that a loaded state named and that has no place here: it never opens.
    std::filesystem::path path;
    /// Not saved, since the path tells it.
    ArchiveId archive = ArchiveId::save_data;
    /// Only in a loaded state, for a file that this computer never had: the first write makes it.
    bool is_new_here = false;
    /// Sees whatever changes; null in a console without a title.
    SaveKeeper* keeper = nullptr;
};

struct Owned {
    std::vector<u8> bytes;
};

struct Layered {
    std::shared_ptr<const fs::LayeredRomFs> overlay;
    std::shared_ptr<const fs::RomImage> image;
};

} // namespace file_source

using FileSource =
    std::variant<file_source::ImageRange, file_source::HostFile, file_source::Owned, file_source::Layered>;

struct OpenFile {
    /// For the log.
    std::string name;
    FileSource source;
};

struct DirectoryEntry {
    std::string name;
    bool is_directory = false;
    u64 size = 0;
};

struct DirectoryListing {
    /// As they were when the directory was opened, in the order of their names' bytes.
    std::vector<DirectoryEntry> entries;
    /// The first that was not handed out yet.
    u64 next = 0;
};

struct FsService {
    /// Belongs to the computer, not to the console's state.
    std::filesystem::path user_dir = "user";

    /// Each counter holds the key that was given out last; none is used twice.
    std::map<u64, OpenArchive> archives;
    u64 next_archive_handle = 0;
    std::map<u32, OpenFile> files;
    u32 next_file_id = 0;
    std::map<u32, DirectoryListing> directories;
    u32 next_directory_id = 0;

    /// Has no effect; the title can only read it back.
    u32 priority = 0;
    /// The cycles at which the last read from the title's images ends, and the last from a host file.
    u64 rom_busy_until = 0;
    u64 host_busy_until = 0;
    /// In a loaded state: the title then expects save data, although this computer may have none.
    bool save_archive_was_open = false;
    /// Belongs to the computer, like `user_dir`.
    std::shared_ptr<SaveKeeper> keeper;

    /// Moves a loaded state's paths to this computer. They come from another one and may be hostile: a file
    /// that the title itself could not have opened is dropped, and the answer is then false.
    bool rebind_user_dir(u64 program_id);
};

/// Answers the requests of all three kinds of session.
bool fs_session_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
