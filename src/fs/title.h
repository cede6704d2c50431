// An opened title: the executable partition of a cartridge image (.3ds, .cci), of an installable archive
// (.cia) or by itself (.cxi). Only decrypted dumps open. Any thread may open and read one; nothing here knows
// of a running console.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "fs/cia.h"
#include "fs/error.h"
#include "fs/exheader.h"
#include "fs/headers.h"
#include "fs/layered.h"
#include "fs/rom_image.h"
#include "fs/romfs.h"

namespace fs {

struct Ncch {
    NcchHeader header;
    ExHeader exheader; ///< The one in force: that of an update or a mod replaces the partition's own.
    std::vector<ExeFsEntry> exefs;
    std::optional<RomFsView> romfs;
    std::shared_ptr<const RomImage> image;
    u64 offset = 0;       ///< Where the partition begins in `image`.
    u64 exefs_offset = 0; ///< Where its ExeFS begins in `image`.
    /// Null, or what the title is to see in place of `romfs`.
    std::shared_ptr<const LayeredRomFs> overlay;
    std::unique_ptr<Ncch> update;
    /// The version of the archive that the partition came in, else 0.
    u16 title_version = 0;

    static FsResult<Ncch> open(std::shared_ptr<const RomImage> image, u64 partition_offset);

    /// A file such as ".code" or "icon", the update's when it has one. The bytes belong to the image.
    std::optional<std::span<const u8>> exefs_section(std::string_view name) const;
    std::optional<std::span<const u8>> own_exefs_section(std::string_view name) const;

    /// The 0x400 bytes as stored, the update's when one is linked.
    std::span<const u8> exheader_bytes() const;

    /// Replaces an earlier update.
    void link_update(Ncch newer);

    /// Sets `overlay` to what `mod_folder` makes of this partition's RomFS. Gives nothing when it changes
    /// nothing, or when there is no RomFS.
    FsResult<std::optional<ModCounts>> lay_mods(const std::filesystem::path& mod_folder);
};

/// The game in a file of any of the three kinds, told apart by content. Updates and add-on content are
/// refused.
FsResult<Ncch> open_title_image(const std::filesystem::path& path);
FsResult<Ncch> open_title_image(std::shared_ptr<const RomImage> image);

/// Content 0 of an archive, be it a game or an update.
FsResult<Ncch> open_cia_executable(const Cia& cia, std::shared_ptr<const RomImage> image);

} // namespace fs
