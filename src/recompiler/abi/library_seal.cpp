/*
 * Puts a seal at the end of a library file, an eight-byte mark and then a 64-bit hash of all bytes
 * before it. The check hashes those bytes again and compares. A file without the mark is scanned
 * for zeroed pages instead.
 */
#include "recompiler/abi/library_seal.h"

#include "base/bytes.h"
#include "base/city_hash.h"
#include "base/file_map.h"
#include "base/files.h"

namespace contract {
namespace {

constexpr std::string_view seal_mark = "tolvane!";
constexpr size_t seal_size = seal_mark.size() + sizeof(u64);

/// A page that never reached the disk reads as zeros.
bool has_lost_page(std::span<const u8> bytes) {
    constexpr size_t page_size = 4096;
    for (size_t at = 0; at < bytes.size(); at += page_size) {
        // The last page may be short: 5000 bytes give pages of 4096 and 904.
        const auto page = bytes.subspan(at, std::min(page_size, bytes.size() - at));
        if (std::ranges::all_of(page, [](u8 byte) { return byte == 0; })) return true;
    }
    return false;
}

} // namespace

base::Result<void> seal_library(const std::filesystem::path& path) {
    std::vector<u8> seal(seal_mark.begin(), seal_mark.end());
    u64 size = 0;
    {
        // This scope unmaps the file before the write below, which needs only the size and the
        // seal.
        const auto library = base::FileMap::open(path);
        TRY(library);
        size = library->bytes().size();
        base::append(seal, base::city_hash64(library->bytes()));
    }
    return base::write_file_at(path, size, seal);
}

bool is_damaged(const std::filesystem::path& path) {
    const auto library = base::FileMap::open(path);
    if (!library) return false;
    const auto bytes = library->bytes();
    // Also keeps the subtraction below from wrapping.
    if (bytes.size() < seal_size) return has_lost_page(bytes);

    const auto code = bytes.first(bytes.size() - seal_size);
    base::ByteReader seal(bytes.last(seal_size));
    // A zeroed last page can wipe out the mark too, and the scan still finds it.
    if (base::text_of(seal.take(seal_mark.size())) != seal_mark) return has_lost_page(bytes);
    return seal.read<u64>() != base::city_hash64(code);
}

} // namespace contract
