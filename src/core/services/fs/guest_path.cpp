/*
 * Reads the paths in a title's requests out of its memory, as text for files and directories and
 * as plain bytes for archives. The size comes from the title, so every read is cut to a limit
 * first.
 */
#include "core/services/fs/guest_path.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/text.h"
#include "core/services/fs/host_paths.h"
#include "memory/memory.h"

namespace core {

namespace {

/// One character more than a path may have: a longer path is then refused, where a shortened one could name
/// something else.
constexpr u32 max_characters = max_path_length + 1;

std::vector<u8> first_bytes(memory::Memory& memory, u32 address, u32 size, u32 limit) {
    std::vector<u8> bytes(std::min(size, limit));
    memory.read_bytes(address, bytes);
    return bytes;
}

// Ends at a zero unit, at the limit or after size / 2 units, so an odd last byte is ignored: a
// size of 7 gives three units at most.
std::string read_utf16(memory::Memory& memory, GuestPath path) {
    std::u16string text;
    for (u32 index = 0; index < std::min(path.size / 2, max_characters); ++index) {
        const char16_t unit = bus_read16(memory, path.address + 2 * index);
        if (unit == 0) break;
        text.push_back(unit);
    }
    return base::to_utf8(text);
}

} // namespace

std::string read_fs_path(memory::Memory& memory, GuestPath path) {
    constexpr u32 max_shown = 64;
    switch (path.type) {
    case PathType::empty: return "";
    case PathType::binary:
        return fmt::format("<binary {}>",
                           byte_list_text(first_bytes(memory, path.address, path.size, max_shown)));
    case PathType::ascii: return memory.read_cstring(path.address, std::min(path.size, max_characters));
    case PathType::utf16: return read_utf16(memory, path);
    }
    // A type that is no enumerator, such as the 0 of a default GuestPath, matches no case and ends
    // here.
    return "<invalid>";
}

std::vector<u8> read_archive_path(memory::Memory& memory, u32 size, u32 address) {
    constexpr u32 longest = 1024;
    return first_bytes(memory, address, size, longest);
}

// Word 1 is bytes 4 to 7.
u64 path_word(std::span<const u8> path, u32 index) {
    return base::ByteReader(path).at<u32>(index * sizeof(u32));
}

std::string byte_list_text(std::span<const u8> bytes) {
    std::string list;
    for (const u8 byte : bytes) list += fmt::format("{}{:02X}", list.empty() ? "" : ", ", byte);
    return "[" + list + "]";
}

} // namespace core
