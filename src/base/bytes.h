// Numbers in byte buffers. Everything is little-endian unless its name says otherwise.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/types.h"

namespace base {

static_assert(std::endian::native == std::endian::little, "guest memory is used in the host's byte order");

/// Unchecked and unaligned, for hot paths that have checked the range once.
template <class T> T load(const u8* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <class T> void store(u8* to, T value) {
    std::memcpy(to, &value, sizeof value);
}

template <class T> void append(std::vector<u8>& bytes, T value) {
    bytes.resize(bytes.size() + sizeof value);
    store(bytes.data() + bytes.size() - sizeof value, value);
}

template <std::unsigned_integral T> constexpr T byte_swap(T value) {
    auto bytes = std::bit_cast<std::array<u8, sizeof value>>(value);
    std::reverse(bytes.begin(), bytes.end());
    return std::bit_cast<T>(bytes);
}

inline std::span<const u8> bytes_of(std::string_view text) {
    return {reinterpret_cast<const u8*>(text.data()), text.size()};
}

inline std::string_view text_of(std::span<const u8> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

/// The `size` bytes at `offset`, when all of them are there.
inline std::optional<std::span<const u8>> slice(std::span<const u8> bytes, u64 offset, u64 size) {
    if (offset > bytes.size() || size > bytes.size() - offset) return std::nullopt;
    return bytes.subspan(offset, size);
}

/// Reads outside input. A read past the end gives zeros or no bytes and is remembered, so a parser reads a
/// whole header and asks `ok()` once.
class ByteReader {
public:
    explicit ByteReader(std::span<const u8> bytes) : source(bytes) {}

    bool ok() const { return !overrun; }
    u64 position() const { return cursor; }
    u64 remaining() const { return source.size() - std::min<u64>(cursor, source.size()); }
    void seek(u64 offset) { cursor = offset; }

    /// The next value or bytes.
    template <class T> T read() { return value_of<T>(take(sizeof(T))); }
    template <class T> T read_big_endian() { return byte_swap(read<T>()); }
    std::span<const u8> take(u64 size) {
        const auto bytes = bytes_at(cursor, size);
        cursor += bytes.size();
        return bytes;
    }

    /// The value or bytes at an offset from the start; the position stays.
    template <class T> T at(u64 offset) { return value_of<T>(bytes_at(offset, sizeof(T))); }
    template <class T> T big_endian_at(u64 offset) { return byte_swap(at<T>(offset)); }
    std::span<const u8> bytes_at(u64 offset, u64 size) {
        const auto bytes = slice(source, offset, size);
        overrun |= !bytes;
        return bytes.value_or(std::span<const u8>{});
    }

private:
    template <class T> static T value_of(std::span<const u8> bytes) {
        return bytes.empty() ? T{} : load<T>(bytes.data());
    }

    std::span<const u8> source;
    u64 cursor = 0;
    bool overrun = false;
};

} // namespace base
