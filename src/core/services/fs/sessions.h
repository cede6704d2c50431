// The service's three kinds of session. That of a file or directory carries the id of its table entry; the
// entry goes with the close command, and the session with its handle.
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

/// Where in the title's image a part of the file lies; with a mod, only if that has left it as it was.
std::optional<file_source::ImageRange> part_in_image(const FileSource& source, u64 start, u64 size);

/// "romfs:/#16/4096" is what begins at 16 in the 4,096 bytes of "romfs:/".
std::string name_of_part(std::string_view whole, u64 start, u64 whole_size);

/// Opens a session on it, or tells the failure. A file that was copied into memory takes the time of a read,
/// and all of them together have a limit.
void reply_with_file(System& system, CommandBuffer request, FsOutcome<OpenFile> file);

/// For a title that keeps it to itself when something, of `size` bytes, could not be saved: the player hears
/// of it once.
void tell_if_host_failed(System& system, ResultCode result, u64 size = 0);

Handle new_file_session(Kernel& kernel, u32 file_id);
Handle new_directory_session(Kernel& kernel, u32 directory_id);

bool fs_user_handle(System& system, CommandBuffer request, u32 header);
bool fs_file_handle(System& system, CommandBuffer request, u32 header);
bool fs_directory_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
