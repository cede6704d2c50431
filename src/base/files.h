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

/// Creates a file for writing alone, which other programs may move or remove while it is open.
Result<File> create_movable_file(const std::filesystem::path& path);

/// The same for a file that exists, to be read or given to `write_to_disk`.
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

/// Waits until the disk has the file's content, or the names in a folder.
Result<void> write_to_disk(const std::filesystem::path& path);
/// Flush the stream first.
Result<void> write_to_disk(std::FILE* file);

/// Moves `from` over `to`, which may exist.
Result<void> rename_file(const std::filesystem::path& from, const std::filesystem::path& to);

/// Writes "<path>.new" and moves it over `path`: a failure or crash leaves the old file whole. Does not wait
/// for the disk, which has the new file soon after.
Result<void> replace_file(const std::filesystem::path& path, std::span<const u8> bytes);
/// Likewise, but the disk has the new file before it takes the old one's place: so one of them is whole after
/// a power cut at any moment.
Result<void> replace_file_durably(const std::filesystem::path& path, std::span<const u8> bytes);

/// Gives how many bytes were read: fewer at the end of the file, and none if it cannot be read.
size_t read_file_at(const std::filesystem::path& path, u64 offset, std::span<u8> bytes);

/// Writes into a file that exists, and keeps the rest of it. Succeeds as `write_file` does.
Result<void> write_file_at(const std::filesystem::path& path, u64 offset, std::span<const u8> bytes);

/// Makes the file when it is missing. New bytes are zero.
Result<void> set_file_size(const std::filesystem::path& path, u64 size);

Result<u64> size_of_file(const std::filesystem::path& path);

/// When the file was last written to, as the system counts time: only good for comparing. The C++ library's
/// time has whole seconds on Windows.
Result<u64> time_of_last_write(const std::filesystem::path& path);

/// Less than the file's size if it has holes; 0 if it cannot be looked at.
u64 size_on_disk(const std::filesystem::path& path);

/// Copies a folder with all that is in it. In place of a link it copies what the link leads to. It leaves out
/// links that lead nowhere, and links to a folder that holds the link or the copy: that would never end.
Result<void> copy_dir_recursive(const std::filesystem::path& source,
                                const std::filesystem::path& destination);

/// Removes a file, a folder with all that is in it, or a link, but never what a link leads to.
Result<void> remove_tree(const std::filesystem::path& path);

/// Fails for a file or folder that is there and that this program may not change. Who else has a file open
/// makes no difference.
Result<void> require_write_access(const std::filesystem::path& path);

/// Gives a file the owner, the group and the permissions of another, as far as the system lets this program.
void copy_access(const std::filesystem::path& from, const std::filesystem::path& to);

/// Creates a folder and all its missing parents; one that exists is fine.
Result<void> create_folders(const std::filesystem::path& path);

/// Both follow links, and are false for what cannot be looked at.
bool is_file(const std::filesystem::path& path);
bool is_folder(const std::filesystem::path& path);
/// Whether there is a file, a folder or anything else.
bool path_exists(const std::filesystem::path& path);

/// What is at a path itself, without following it. A link is a symbolic one, or on Windows also a junction.
enum class EntryKind { none, link, folder, file };
EntryKind kind_of_entry(const std::filesystem::path& path);
/// The same, but fails while the disk does not answer: then there may be anything.
Result<EntryKind> find_entry(const std::filesystem::path& path);
bool may_exist(const std::filesystem::path& path);
bool is_link(const std::filesystem::path& path);
/// Whether what is at `path` lies in `folder` once every link is followed. False for a link that leads
/// nowhere.
bool lies_in(const std::filesystem::path& path, const std::filesystem::path& folder);

/// The name under which its folder lists what is at a path. A disk that ignores case finds it under others
/// too.
std::filesystem::path listed_name(const std::filesystem::path& path);

/// The paths directly in a folder, in byte order of their names.
Result<std::vector<std::filesystem::path>> list_folder(const std::filesystem::path& path);

} // namespace base
