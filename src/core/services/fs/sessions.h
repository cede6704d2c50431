// The service's three kinds of session. One on a file or directory carries the id of its table entry. The
// close command removes the entry; closing the handle ends the session.
#pragma once

#include "core/services/fs/results.h"
#include "core/services/fs/service.h"

namespace core {

struct Kernel;

inline constexpr std::string_view file_session_name = "FSFile";
inline constexpr std::string_view directory_session_name = "FSDirectory";

/// Each gives the new id.
u32 register_open_file(FsService& service, OpenFile file);
u32 register_open_file(FsService& service, DirectoryListing listing);

u64 size_of(const FileSource& source);

/// Where in the title's image a part of the file lies. Nothing if a mod has changed that part.
std::optional<file_source::ImageRange> part_in_image(const FileSource& source, u64 start, u64 size);

/// "romfs:/#16/4096" is what begins at 16 in the 4,096 bytes of "romfs:/".
std::string name_of_part(std::string_view whole, u64 start, u64 whole_size);

/// Replies with a session on the file, or with the failure. A file that was copied into memory takes the time
/// of a read, and all of them together have a limit.
void reply_with_file(System& system, CommandBuffer request, FsOutcome<OpenFile> file);

/// Tells the player, once, that `size` bytes could not be saved. The title may keep that to itself.
void tell_if_host_failed(System& system, ResultCode result, u64 size = 0);

Handle new_file_session(Kernel& kernel, u32 file_id);
Handle new_directory_session(Kernel& kernel, u32 directory_id);

bool fs_user_handle(System& system, CommandBuffer request, u32 header);
bool fs_file_handle(System& system, CommandBuffer request, u32 header);
bool fs_directory_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
