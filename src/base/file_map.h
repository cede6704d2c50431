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

/// Touching a mapped page that its file no longer has ends the program. During `read`, on this thread, such a
/// page reads as zeros instead, and the answer is false. `read` must not throw.
bool survive_shrinking_files(const std::function<void()>& read);

} // namespace base
