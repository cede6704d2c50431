// Puts an opened title into a console. Boot calls these in the order in which they stand here, with
// `apply_mods` (core/loader/mods.h) after the update, and stores the title in `System::title` last.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/result.h"
#include "fs/cia.h"
#include "fs/title.h"

namespace memory {
struct Memory;
}

namespace core {

struct System;

/// The main thread's stack ends here.
inline constexpr u32 main_stack_top = 0x10000000;

/// The two read-only pages in which a title finds the system's version, memory sizes and clock.
inline constexpr u32 config_page_address = 0x1FF80000;
inline constexpr u32 shared_page_address = 0x1FF81000;

struct MemoryMode {
    /// The mode's number on the configuration page.
    u32 number = 0;
    u32 application_size = 0;
};

/// An archive of add-on content.
struct DlcTitle {
    fs::Cia cia;
    std::shared_ptr<const fs::RomImage> image;
};

/// Digests by which a title is told from others with its id, and from its own other editions.
struct Edition {
    /// The digest of the dump's own code, whatever an update or a mod makes of it.
    u64 code = 0;
    /// The digests of the tables of its RomFS and of its update's. 0 where there is none.
    u64 files = 0;
    u64 update_files = 0;
};

struct LoadedTitle {
    /// Of several archives with the same content, the newest. Null when there is none.
    const DlcTitle* find_dlc(u64 title_id) const;

    /// With its update and its mods' overlay. Absent until boot is over.
    std::optional<fs::Ncch> game;
    Edition edition;
    std::vector<DlcTitle> dlc;
};

/// The update must be linked.
Edition edition_of(const fs::Ncch& game);

/// Whether the partition's file ends early, which is also logged. Such a file may still open, and play up to
/// where the title reads what is missing.
bool warn_if_cut_short(const fs::Ncch& partition);

/// Links the archive as `game.update`, whose `title_version` is the archive's. When it cannot be read or is
/// another game's, that is logged and the answer is false.
bool load_update(fs::Ncch& game, const std::filesystem::path& path);

/// The archives that are add-on content of this game, in the order given; the others are logged.
std::vector<DlcTitle> load_dlc(const fs::Ncch& game, std::span<const std::filesystem::path> paths);

/// Tells the player when the end of the title's file is missing, and of each update or add-on archive in the
/// configuration that was left out or lacks a part. Call it once the archives are loaded.
void tell_missing_parts(System& system, const fs::Ncch& game);

/// Fills and maps the two pages, and maps VRAM and DSP RAM.
void init_config_and_shared_page(System& system, MemoryMode mode);

/// Copies the slider's position from the configuration to the shared page, where titles read it.
void write_3d_slider(System& system);

/// Maps text, read-only data, data and BSS, and tells whether a mod changed the code. After a failure the
/// `System` is of no use.
base::Result<bool> map_code_segments(System& system, const fs::Ncch& game);

/// The header gives the stack's size and FCRAM region. Fails when that region has no room.
base::Result<void> map_main_stack(memory::Memory& memory, const fs::ExHeader& exheader);

} // namespace core
