/*
 * Reads, writes, replaces, copies and removes files and folders, and reports what the system
 * refuses as a `Result` or a plain default value. What differs between systems is left to the
 * functions declared in `files_system.h` and `files.h`, so that mostly the order of steps is
 * decided here. Written bytes go to the system, and in the durable functions on to the disk before
 * success is reported. Replacing builds on either kind of writing: it fills a second file beside
 * the first, then renames it.
 */
#include "base/files.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/disk_thread.h"
#include "base/files_system.h"
#include "base/links.h"
#include "base/system_error.h"
#include "base/text.h"
#include "base/zeroed_memory.h"

namespace base {
namespace {

template <class Bytes> Result<Bytes> read_all(const std::filesystem::path& path) {
    const auto file = open_file(path, "rb");
    TRY(file);
    std::error_code unknown;
    const u64 expected = std::filesystem::file_size(path, unknown);

    // One byte more than expected, so that the first read already meets the end.
    Bytes bytes;
    size_t filled = 0;
    // A full buffer means that there may be more, so the room doubles and reading goes on. With 10
    // bytes expected the room is 11, the read gives 10, and the loop ends. Had the file grown to
    // 30 meanwhile, the reads would fill 11, then 22, then 30 of 44.
    for (size_t room = unknown ? 4096 : expected + 1; filled == bytes.size(); room *= 2) {
        try {
            bytes.reserve(room);
            // This stands between the two calls because `reserve` gives the address without
            // filling the new memory, while `resize` writes to it.
            prefer_large_pages({reinterpret_cast<u8*>(bytes.data()), room});
            bytes.resize(room);
        } catch (const std::exception&) {
            return Error{"out of memory"};
        }
        filled += std::fread(bytes.data() + filled, 1, room - filled, file->get());
    }
    // The end of the file and an error both give a short read and end the loop; this tells them
    // apart.
    if (std::ferror(file->get())) return last_c_library_error();
    bytes.resize(filled);
    return bytes;
}

Result<void> write_and_close(File file, std::span<const u8> bytes) {
    if (!bytes.empty() && std::fwrite(bytes.data(), 1, bytes.size(), file.get()) != bytes.size())
        return last_c_library_error();
    // `release` comes first, or the deleter would close the stream a second time. The answer
    // matters, since bytes left in the stream's buffer are written only now, and that can fail.
    if (std::fclose(file.release()) != 0) return last_c_library_error();
    return {};
}

Result<void> write_through_to_disk(File file, std::span<const u8> bytes) {
    if (!bytes.empty() && std::fwrite(bytes.data(), 1, bytes.size(), file.get()) != bytes.size())
        return last_c_library_error();
    // The order counts: `fflush` hands the stream's buffer to the system, and only what the system
    // has can be brought to the disk.
    if (std::fflush(file.get()) != 0) return last_c_library_error();
    TRY(write_to_disk(file.get()));
    // Nothing is left to write; the empty span leaves just the checked close.
    return write_and_close(std::move(file), {});
}

// `write` is a reference to a function with this exact signature, which also picks the right
// overload of `write_file`.
Result<void> replace_by(Result<void> (&write)(const std::filesystem::path&, std::span<const u8>),
                        const std::filesystem::path& path, std::span<const u8> bytes) {
    // `+=` appends without a separator: "a/b.txt" becomes "a/b.txt.new". In the same folder, a
    // rename need not move any content.
    const auto fresh = std::filesystem::path(path) += ".new";
    auto result = write(fresh, bytes);
    if (result) result = rename_file(fresh, path);
    // Tidies up after a failed write or rename. `result` keeps the first reason, whatever becomes
    // of the removal.
    if (!result && is_file(fresh)) std::ignore = remove_entry(fresh);
    return result;
}

} // namespace

Result<std::vector<u8>> read_file(const std::filesystem::path& path) {
    return read_all<std::vector<u8>>(path);
}

Result<std::string> read_text_file(const std::filesystem::path& path) {
    return read_all<std::string>(path);
}

Result<void> write_file(const std::filesystem::path& path, std::span<const u8> bytes) {
    auto file = open_file(path, "wb");
    TRY(file);
    // `exit` writes what is left in buffers, also while another thread does.
    std::setvbuf(file->get(), nullptr, _IONBF, 0);
    return write_and_close(std::move(*file), bytes);
}

Result<void> write_file(const std::filesystem::path& path, std::string_view text) {
    return write_file(path, bytes_of(text));
}

Result<void> write_file_durably(const std::filesystem::path& path, std::span<const u8> bytes) {
    // "wb" empties an existing file at once, so the old content is gone even if the writing fails.
    auto file = open_file(path, "wb");
    TRY(file);
    const auto written = write_through_to_disk(std::move(*file), bytes);
    // The stream was moved into the call above and is closed by now. A file that could not be
    // opened never gets here, and is not removed.
    if (!written) std::ignore = remove_entry(path);
    return written;
}

Result<void> write_to_disk(const std::filesystem::path& path) {
    if (is_folder(path)) return write_names_to_disk(path);
    const auto file = open_movable_file(path);
    TRY(file);
    return write_to_disk(file->get());
}

Result<void> replace_file(const std::filesystem::path& path, std::span<const u8> bytes) {
    TRY(replace_by(write_file, path, bytes));
    // The lambda has its own copy of `path`, since it may run after the caller has returned. The
    // new file is already in place, so a failure here is not reported.
    run_on_disk_thread([path] { std::ignore = write_to_disk(path); });
    return {};
}

Result<void> replace_file_durably(const std::filesystem::path& path, std::span<const u8> bytes) {
    TRY(replace_by(write_file_durably, path, bytes));
    // The rename changed the folder, so its names must reach the disk too. The "." serves paths
    // without a folder: "a.txt" has an empty parent, and this makes it ".", the working folder.
    std::ignore = write_to_disk(path.parent_path() / ".");
    return {};
}

size_t read_file_at(const std::filesystem::path& path, u64 offset, std::span<u8> bytes) {
    const auto file = open_file(path, "rb");
    if (!file || bytes.empty() || !seek_file(file->get(), offset)) return 0;
    return std::fread(bytes.data(), 1, bytes.size(), file->get());
}

Result<void> write_file_at(const std::filesystem::path& path, u64 offset, std::span<const u8> bytes) {
    // "r+b" neither creates the file nor empties it, as "wb" would.
    auto file = open_file(path, "r+b");
    TRY(file);
    if (!seek_file(file->get(), offset)) return last_c_library_error();
    return write_and_close(std::move(*file), bytes);
}

Result<void> set_file_size(const std::filesystem::path& path, u64 size) {
    // `resize` needs a file that exists. "ab" creates one, but keeps the content if another
    // program made it since the check.
    if (!path_exists(path)) TRY(open_file(path, "ab"));
    return resize(path, size);
}

Result<u64> size_of_file(const std::filesystem::path& path) {
    std::error_code code;
    const u64 size = std::filesystem::file_size(path, code);
    // On failure `size` holds the largest `u64`, so the code must be looked at before it is
    // returned.
    TRY(result_of(code));
    return size;
}

Result<void> copy_dir_recursive(const std::filesystem::path& source,
                                const std::filesystem::path& destination) {
    TRY(create_folders(destination));
    const auto entries = list_folder(source);
    TRY(entries);
    for (const auto& entry : *entries) {
        const auto copy = destination / entry.filename();
        if (is_folder(entry)) {
            // The recursion passes on `entry` and `copy`, so each level checks against its own
            // pair. Copying "a" to "a/x/b" leaves out "a/x", which holds the destination.
            const bool never_ends = lies_in(source, entry) || lies_in(destination, entry);
            // A link that leads nowhere fails this test and is left out. Something that is missing
            // but no link still goes to `copy_file`, so that its error is reported.
            if (!never_ends) TRY(copy_dir_recursive(entry, copy));
        } else if (path_exists(entry) || !is_link(entry)) {
            std::error_code code;
            // Without options this refuses a file that exists, so the copying stops there and
            // leaves what was copied before.
            std::filesystem::copy_file(entry, copy, code);
            TRY(result_of(code));
            // `copy_file` does not report a full disk.
            if (size_of_file(copy).value_or(0) != size_of_file(entry).value_or(0))
                return reason_of(std::make_error_code(std::errc::no_space_on_device));
        }
    }
    return {};
}

Result<void> remove_tree(const std::filesystem::path& path) {
    // `std::filesystem::remove_all` takes a junction for a folder, and would empty its target.
    if (is_folder(path) && !is_link(path)) {
        const auto entries = list_folder(path);
        TRY(entries);
        // The content goes first, as `remove_entry` takes only an empty folder. The first failure
        // ends the removal halfway.
        for (const auto& entry : *entries) TRY(remove_tree(entry));
    }
    return remove_entry(path);
}

Result<void> create_folders(const std::filesystem::path& path) {
    std::error_code code;
    // An empty path, such as the parent of "a.txt", counts as success; the library would report an
    // error.
    if (!path.empty()) std::filesystem::create_directories(path, code);
    return result_of(code);
}

bool is_file(const std::filesystem::path& path) {
    std::error_code ignored;
    return std::filesystem::is_regular_file(path, ignored);
}

bool path_exists(const std::filesystem::path& path) {
    std::error_code ignored;
    return std::filesystem::exists(path, ignored);
}

bool is_folder(const std::filesystem::path& path) {
    std::error_code ignored;
    return std::filesystem::is_directory(path, ignored);
}

EntryKind kind_of_entry(const std::filesystem::path& path) {
    return find_entry(path).value_or(EntryKind::none);
}

bool may_exist(const std::filesystem::path& path) {
    // When the disk does not answer, this says true, whereas `kind_of_entry` says `none`.
    return find_entry(path).value_or(EntryKind::file) != EntryKind::none;
}

bool is_link(const std::filesystem::path& path) {
    return kind_of_entry(path) == EntryKind::link;
}

bool lies_in(const std::filesystem::path& path, const std::filesystem::path& folder) {
    return place_in(folder, path).has_value();
}

std::filesystem::path listed_name(const std::filesystem::path& path) {
    const auto name = path.filename();
    const auto entries = path_exists(path) ? read_folder(path.parent_path()) : Error();
    // An exact match goes first, because a disk that heeds case may list both "a" and "A".
    if (!entries || std::ranges::find(*entries, path) != entries->end()) return name;
    const auto lower = [](const auto& entry) { return unicode_lower(path_to_text(entry.filename())); };
    // With "dir/README.TXT" asked for and "dir/readme.txt" listed, both become "readme.txt" in
    // lower case, and the listed spelling is returned.
    const auto found = std::ranges::find(*entries, lower(path), lower);
    return found == entries->end() ? name : found->filename();
}

Result<std::vector<std::filesystem::path>> list_folder(const std::filesystem::path& path) {
    auto entries = read_folder(path);
    TRY(entries);
    // All entries share the same folder, so comparing whole paths as text orders them by name.
    std::ranges::sort(*entries, {}, path_to_text);
    return entries;
}

} // namespace base
