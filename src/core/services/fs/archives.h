// What stands behind an archive's id and path, and the commands of "fs:USER" that act on a whole archive.
#pragma once

#include <span>

#include "core/services/fs/host_archive.h"
#include "core/services/fs/results.h"
#include "core/services/fs/service.h"

namespace core {

/// Fails for an archive that is not here, or that the title has yet to format or create. The archive is not
/// put into the table of open ones.
FsOutcome<OpenArchive> locate_archive(System& system, ArchiveId id, std::span<const u8> path);

/// The host folder of an open archive.
FsOutcome<HostFolder> find_archive(const FsService& service, u64 handle);

namespace archive_command {

void open(System& system, CommandBuffer request);
void close(System& system, CommandBuffer request);
void format_own_save_data(System& system, CommandBuffer request);
void format_save_data(System& system, CommandBuffer request);
void get_format_info(System& system, CommandBuffer request);
void create_extra_data(System& system, CommandBuffer request);
void delete_extra_data(System& system, CommandBuffer request);
/// The same two commands as the console's first year knew them, with ids of one word.
void create_extra_data_by_word(System& system, CommandBuffer request);
void delete_extra_data_by_word(System& system, CommandBuffer request);

} // namespace archive_command

} // namespace core
