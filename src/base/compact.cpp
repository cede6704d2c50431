#include "base/compact.h"

#include "base/text.h"
#include "base/zeroed_memory.h"

namespace base {

void CompactWriter::bytes(std::span<const u8> value) {
    varint(value.size());
    constexpr size_t large = 1 << 20;
    if (value.size() >= large) {
        // The extra room is for what follows: without it, the buffer would grow soon after, and copy
        // everything.
        buffer.reserve(buffer.size() + value.size() + large);
        prefer_large_pages({buffer.data(), buffer.capacity()});
    }
    raw(value);
}

void CompactWriter::text(std::string_view value) {
    if (is_utf8(value)) return bytes(bytes_of(value));
    bytes(bytes_of(lossy_utf8(value)));
}

void CompactWriter::path(const std::filesystem::path& value) {
    const std::string name = path_to_text(value);
    // On Windows `path_to_text` replaces malformed characters, so the text would name another file.
    require(is_utf8(name) && text_to_path(name).native() == value.native());
    bytes(bytes_of(name));
}

Result<std::vector<u8>> CompactWriter::finish() {
    if (failed) return Error{"Serialization error"};
    return std::move(buffer);
}

void CompactReader::raw(std::span<u8> value) {
    const auto found = take(value.size());
    std::fill(std::ranges::copy(found, value.begin()).out, value.end(), 0);
}

void CompactReader::bytes(std::vector<u8>& value) {
    const auto found = take(varint(64));
    value.assign(found.begin(), found.end());
}

void CompactReader::text(std::string& value) {
    value = text_of(take(varint(64)));
    if (is_utf8(value)) return;
    value.clear();
    fail(Failure::bad_utf8);
}

void CompactReader::path(std::filesystem::path& value) {
    std::string name;
    text(name);
    value = text_to_path(name);
}

Result<void> CompactReader::finish() const {
    if (!first_failure) return {};
    switch (*first_failure) {
    case Failure::end_of_data: return Error{"Hit the end of buffer, expected more data"};
    case Failure::bad_varint:
        return Error{"A varint did not terminate. Is the size type too big for this platform?"};
    case Failure::bad_flag: return Error{"Found a bool that wasn't 0 or 1"};
    case Failure::bad_utf8: return Error{"Tried to parse invalid utf-8"};
    case Failure::bad_option: return Error{"The tag of an optional value was neither 0 nor 1"};
    case Failure::bad_value: break;
    }
    return Error{"Deserialization error: an unknown variant, or a value that its record does not allow"};
}

void CompactReader::fail(Failure failure) {
    if (!first_failure) first_failure = failure;
    next = end;
}

std::span<const u8> CompactReader::take(::u64 size) {
    if (size <= remaining()) return {std::exchange(next, next + size), size};
    fail(Failure::end_of_data);
    return {};
}

u64 CompactReader::long_varint(unsigned width) {
    // One limit for both the input's end and the longest varint, so that a byte costs a single comparison.
    const size_t longest = (width + 6) / 7;
    const size_t readable = std::min(longest, remaining());
    ::u64 value = 0;
    for (size_t i = 0; i < readable; ++i) {
        const u8 group = next[i];
        value |= ::u64{group & 0x7Fu} << 7 * i;
        if (group >= 0x80) continue;
        if (i + 1 == longest && group >> (width - 7 * i) != 0) break;
        next += i + 1;
        return value;
    }
    fail(readable == longest ? Failure::bad_varint : Failure::end_of_data);
    return 0;
}

size_t CompactReader::position(size_t count) {
    const ::u64 found = varint(32);
    require(found < count);
    return ok() ? found : 0;
}

} // namespace base
