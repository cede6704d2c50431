// Whole files, read and written without exceptions. An error is the system's own reason, such as "No such
// file or directory": the caller's sentence names the file.
#pragma once

#include <cstdio>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace base {

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

/// `std::fopen` for any path; child processes do not inherit the file.
Result<File> open_file(const std::filesystem::path& path, std::string_view mode);

/// A new file for writing alone, which other programs may move or remove meanwhile.
Result<File> create_movable_file(const std::filesystem::path& path);

/// An existing one, likewise, for reading and `write_to_disk`.
Result<File> open_movable_file(const std::filesystem::path& path);

/// `std::fseek` from the start, beyond 2 GiB too.
bool seek_file(std::FILE* file, u64 offset);

Result<std::vector<u8>> read_file(const std::filesystem::path& path);

/// The bytes as they are: no check of the encoding, no change of line breaks.
Result<std::string> read_text_file(const std::filesystem::path& path);

/// Succeeds only when every byte was handed to the system.
Result<void> write_file(const std::filesystem::path& path, std::span<const u8> bytes);
Result<void> write_file(const std::filesystem::path& path, std::string_view text);

/// Succeeds only when every byte is on the disk. A file that could not be written whole is removed.
Result<void> write_file_durably(const std::filesystem::path& path, std::span<const u8> bytes);

/// Waits until the disk has the file as it is, or the folder's names.
Result<void> write_to_disk(const std::filesystem::path& path);
/// What was written through `file` must be flushed.
Result<void> write_to_disk(std::FILE* file);

/// Moves `from` over `to`, which may exist.
Result<void> rename_file(const std::filesystem::path& from, const std::filesystem::path& to);

/// Writes "<path>.new" and moves it over `path`: a failure or crash leaves the old file whole. Nobody waits
/// for the disk, which has the new one soon after.
Result<void> replace_file(const std::filesystem::path& path, std::span<const u8> bytes);
/// Likewise, but the disk has the new file before it takes the old one's place: so one of them is whole after
/// a power cut at any moment.
Result<void> replace_file_durably(const std::filesystem::path& path, std::span<const u8> bytes);

/// Writes into a file that exists, and keeps the rest of it. Succeeds as `write_file` does.
Result<void> write_file_at(const std::filesystem::path& path, u64 offset, std::span<const u8> bytes);

/// Makes the file when it is missing. New bytes are zero.
Result<void> set_file_size(const std::filesystem::path& path, u64 size);

Result<u64> size_of_file(const std::filesystem::path& path);

/// When it was last written to, in units and from a time that are the system's own. The C++ library's time
/// has whole seconds on Windows.
Result<u64> time_of_last_write(const std::filesystem::path& path);

/// Less than its size for a file with holes; 0 for what cannot be looked at.
u64 size_on_disk(const std::filesystem::path& path);

/// A folder with all that is in it. What a link leads to is copied in its place. Left out is a link that
/// leads nowhere, and one to a folder that holds the link or the copy, which would never end.
Result<void> copy_dir_recursive(const std::filesystem::path& source,
                                const std::filesystem::path& destination);

/// A file, or a folder with all that is in it. A link goes, and what it leads to stays.
Result<void> remove_tree(const std::filesystem::path& path);

/// Fails for a file or folder that is there and that this program may not change. Who else has a file open
/// makes no difference.
Result<void> require_write_access(const std::filesystem::path& path);

/// With all missing parents; a folder that exists is fine.
Result<void> create_folders(const std::filesystem::path& path);

/// These follow links; what cannot be looked at is neither.
bool is_file(const std::filesystem::path& path);
bool is_folder(const std::filesystem::path& path);
/// A file, a folder or anything else.
bool path_exists(const std::filesystem::path& path);

/// What stands at a path itself. A link is a symbolic one, or on Windows also a junction.
enum class EntryKind { none, link, folder, file };
EntryKind kind_of_entry(const std::filesystem::path& path);
bool is_link(const std::filesystem::path& path);
/// Whether what is at `path` lies in `folder` once every link is followed. False for a link that leads
/// nowhere.
bool lies_in(const std::filesystem::path& path, const std::filesystem::path& folder);

/// The paths directly in a folder, in byte order of their names.
Result<std::vector<std::filesystem::path>> list_folder(const std::filesystem::path& path);

} // namespace base
