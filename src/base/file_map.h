// A whole file as read-only memory; the system reads what is touched. Any thread may read the bytes, and
// they keep their address when the map moves.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <span>

#include "base/result.h"

namespace base {

class FileMap {
public:
    /// An empty file gives an empty map. The error is the system's reason.
    static Result<FileMap> open(const std::filesystem::path& path);

    std::span<const u8> bytes() const { return {view.get(), view ? view.get_deleter().size : 0}; }

private:
    struct Unmapper {
        size_t size;
        void operator()(const u8* start) const;
    };

    FileMap(const void* start, size_t size) : view(static_cast<const u8*>(start), {size}) {}

    std::unique_ptr<const u8, Unmapper> view;
};

/// A mapped page that its file no longer has, since the file was cut short or its disk is gone, reads as
/// zeros. This calls `read`, and tells whether it met no such page on this thread. `read` must not throw.
bool survive_shrinking_files(const std::function<void()>& read);

/// Whether this thread has met such a page since the last call.
bool take_lost_page();

} // namespace base
