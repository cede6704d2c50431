// The archives that have no host folder: the title itself, its update, its add-on content and the console's
// own data. A file of theirs is a whole RomFS, whose tables the title reads itself, or the title's code.
#pragma once

#include <optional>

#include "core/services/fs/guest_path.h"
#include "core/services/fs/service.h"

namespace core {

struct LoadedTitle;

/// Nothing when there is no such file; the log tells why.
std::optional<OpenFile> open_rom_archive(System& system, const OpenArchive& archive, GuestPath path);

/// What opens as that file of the title's. Several add-on titles can have one of the same name.
std::vector<FileSource> rom_files_named(const LoadedTitle& title, std::string_view name);

} // namespace core
