// Copies and checksums of a save's files. Those of large files are made before a title needs them, by another
// thread, so that a title which changes little pays for little. The copies lie in a folder of their own,
// which goes with the object.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <vector>

#include "base/result.h"

namespace core {

struct FilePart {
    u64 offset = 0, size = 0;
};

class SaveCopies {
public:
    explicit SaveCopies(std::filesystem::path folder) : folder(std::move(folder)) {}
    ~SaveCopies();

    // For the title's thread.

    /// Puts a copy of `file`, dated now, at `target`.
    base::Result<void> copy(const std::filesystem::path& file, const std::filesystem::path& target);
    /// Runs `operation`, which changes no more than this part of `entry`, or may do anything to it.
    base::Result<void> change(const std::filesystem::path& entry, std::optional<FilePart> part,
                              const std::function<base::Result<void>()>& operation);
    /// Gives an entry a free name. What is known of a large file goes along.
    base::Result<void> rename(const std::filesystem::path& from, const std::filesystem::path& to);
    std::string sum_of(const std::filesystem::path& file);
    /// After files have changed otherwise.
    void forget_all();

    // For the other thread.

    /// Takes a former version of `file`, which only has to be brought up to date. So there are as many copies
    /// as the title's pace asks for.
    void reuse(const std::filesystem::path& file, const std::filesystem::path& former);
    /// Makes ready what is missing for these files, all that the save has.
    void prepare(const std::set<std::filesystem::path>& files, const std::stop_token& stop = {});

private:
    using Path = std::filesystem::path;

    struct Stamp {
        u64 size = 0, time = 0;
        bool operator==(const Stamp&) const = default;
    };
    /// Of the file as it was before these parts changed.
    struct Copy {
        Path place;
        std::set<u64> changed_since;
    };
    struct LargeFile {
        /// After its last change. Another program may have changed it since.
        Stamp stamp;
        std::vector<Copy> ready;
        std::optional<Copy> in_work;
        std::vector<Path> former;
        /// Of each part, but for those that have changed since.
        std::vector<u64> sums;
        std::set<u64> changed_since;
    };

    static std::optional<Stamp> stamp_of(const Path& file);
    LargeFile* find(const Path& file);
    void forget(const Path& entry);
    bool use_ready_copy(LargeFile& large, const Path& file, const Path& target);
    std::optional<Path> begin_copy(const Path& file);
    void make_ready(const Path& file, const std::stop_token& stop);

    const Path folder;
    std::mutex mutex;
    std::map<Path, LargeFile> large_files;
    u64 last_name = 0;
    bool has_folder = false;
};

bool is_large(const std::filesystem::path& file);
/// "?" for one that cannot be read.
std::string sum_of_file(const std::filesystem::path& file);

} // namespace core
