// The paths in a title's requests: of a file or directory, which is text, and of an archive, which is bytes.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/types.h"

namespace memory {
struct Memory;
}

namespace core {

enum class PathType : u32 { empty = 1, binary, ascii, utf16 };

/// The three words of a request that describe a path.
struct GuestPath {
    PathType type{};
    u32 size = 0;
    u32 address = 0;

    bool has_words(u32 count) const { return type == PathType::binary && size >= count * sizeof(u32); }
};

/// A path that is no text gives a description of itself in angle brackets.
std::string read_fs_path(memory::Memory& memory, GuestPath path);

/// 1024 bytes at most.
std::vector<u8> read_archive_path(memory::Memory& memory, u32 size, u32 address);

/// One word of an archive's path; 0 where the path ends before the word does.
u64 path_word(std::span<const u8> path, u32 index);

/// "[01, 0A]".
std::string byte_list_text(std::span<const u8> bytes);

} // namespace core
