// The compact binary encoding of save states and of rooms' messages: a record is its fields in order, without
// names, types or padding. `CompactWriter` and `CompactReader` have functions of the same names, the terms,
// so one list serves both:
//
//     template <class A, Like<Timer> T> void fields(A& a, T& t) {
//         a.flag(t.signaled);
//         a.opt(t.deadline, base::as::u64);
//         a.seq(t.waiters);
//     }
//
// A container's term takes `each`, which codes one element: one of `base::as`, or a lambda `(auto& a, auto&
// x)`. Without it the element is a record, whose `fields` must stand in the namespace of its type.
#pragma once

#include <algorithm>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace base {

/// The terms as function objects, which a container takes as its `each`.
namespace as {

inline constexpr auto byte = [](auto& a, auto& x) { a.byte(x); };
inline constexpr auto flag = [](auto& a, auto& x) { a.flag(x); };
inline constexpr auto u16 = [](auto& a, auto& x) { a.u16(x); };
inline constexpr auto u32 = [](auto& a, auto& x) { a.u32(x); };
inline constexpr auto u64 = [](auto& a, auto& x) { a.u64(x); };
inline constexpr auto z16 = [](auto& a, auto& x) { a.z16(x); };
inline constexpr auto z32 = [](auto& a, auto& x) { a.z32(x); };
inline constexpr auto f32 = [](auto& a, auto& x) { a.f32(x); };
inline constexpr auto f64 = [](auto& a, auto& x) { a.f64(x); };
inline constexpr auto raw = [](auto& a, auto& x) { a.raw(x); };
inline constexpr auto bytes = [](auto& a, auto& x) { a.bytes(x); };
inline constexpr auto text = [](auto& a, auto& x) { a.text(x); };
inline constexpr auto path = [](auto& a, auto& x) { a.path(x); };
inline constexpr auto tag = [](auto& a, auto& x) { a.tag(x); };

struct Record {
    template <class A, class T> void operator()(A& a, T& x) const {
        if constexpr (!std::is_empty_v<T>) fields(a, x);
    }
};
inline constexpr Record record;

template <class Each = Record> constexpr auto opt(Each each = {}) {
    return [=](auto& a, auto& x) { a.opt(x, each); };
}

template <class Each = Record> constexpr auto seq(Each each = {}) {
    return [=](auto& a, auto& x) { a.seq(x, each); };
}

template <class Each = Record> constexpr auto array(Each each = {}) {
    return [=](auto& a, auto& x) { a.array(x, each); };
}

constexpr auto pair(auto first, auto second) {
    return [=](auto& a, auto& x) {
        first(a, x.first);
        second(a, x.second);
    };
}

} // namespace as

/// An integer or enumeration that is no wider than `Wire`.
template <class T, class Wire>
concept FitsIn = sizeof(T) <= sizeof(Wire) && (std::is_integral_v<T> || std::is_enum_v<T>);

class CompactWriter {
public:
    static constexpr bool reads = false;

    /// One byte as it is.
    void byte(FitsIn<u8> auto value) { buffer.push_back(static_cast<u8>(value)); }
    void flag(bool value) { byte(value); }

    /// Varints: seven bits a byte, the lowest first, with 0x80 on every byte but the last.
    void u16(FitsIn<::u16> auto value) { varint(static_cast<::u16>(value)); }
    void u32(FitsIn<::u32> auto value) { varint(static_cast<::u32>(value)); }
    void u64(FitsIn<::u64> auto value) { varint(static_cast<::u64>(value)); }

    /// Zigzag: 0, -1, 1, -2 as the varints 0, 1, 2, 3.
    void z16(i16 value) { z32(value); }
    void z32(i32 value) { u32(static_cast<::u32>(value) << 1 ^ static_cast<::u32>(value >> 31)); }

    /// The exact bits.
    void f32(const ::f32& value) { append(buffer, value); }
    void f64(const ::f64& value) { append(buffer, value); }

    /// Bytes whose number both sides know, without a count.
    void raw(std::span<const u8> value) { buffer.insert(buffer.end(), value.begin(), value.end()); }
    void bytes(std::span<const u8> value);
    /// Malformed UTF-8, which no reader would take, is written as U+FFFD.
    void text(std::string_view value);
    /// Fails for a path that is not UTF-8.
    void path(const std::filesystem::path& value);

    template <class T, class Each = as::Record> void opt(const std::optional<T>& value, Each each = {}) {
        flag(value.has_value());
        if (value) each(*this, *value);
    }

    /// The elements without a count.
    template <class Each = as::Record> void array(const auto& elements, Each each = {}) {
        for (const auto& element : elements) each(*this, element);
    }

    /// A count and the elements. Only the reader checks `exact_count`.
    template <class Each = as::Record>
    void seq(const auto& elements, Each each = {}, [[maybe_unused]] std::optional<size_t> exact_count = {}) {
        varint(std::size(elements));
        array(elements, each);
    }

    template <class Each = as::Record> void set(const auto& elements, Each each = {}) { seq(elements, each); }

    template <class Each = as::Record> void map(const auto& entries, auto key, Each value = {}) {
        seq(entries, as::pair(key, value));
    }

    /// The number of an enumerator, for a type that numbers them from 0 to `last`.
    template <class Enum> void tag(Enum value, Enum last) {
        require(static_cast<::u32>(value) <= static_cast<::u32>(last));
        u32(static_cast<::u32>(value));
    }

    /// An enumerator by its position in `all`, whatever its number.
    template <class Enum> void tag(Enum value, std::type_identity_t<std::span<const Enum>> all) {
        const auto found = std::ranges::find(all, value);
        require(found != all.end());
        varint(found - all.begin());
    }

    /// The position of the alternative, then its fields.
    template <class... Kinds, class Each = as::Record>
    void tag(const std::variant<Kinds...>& value, Each each = {}) {
        varint(value.index());
        std::visit([&](const auto& kind) { each(*this, kind); }, value);
    }

    /// Fails unless a rule of the record holds.
    void require(bool holds) { failed |= !holds; }

    bool ok() const { return !failed; }
    size_t size() const { return buffer.size(); }

    /// Moves out all that was written.
    Result<std::vector<u8>> finish();

private:
    void varint(::u64 value) {
        for (; value >= 0x80; value >>= 7) buffer.push_back(static_cast<u8>(value | 0x80));
        buffer.push_back(static_cast<u8>(value));
    }

    std::vector<u8> buffer;
    bool failed = false;
};

/// Reads outside input. The first failure is kept, and every term after it gives zeros and empty containers,
/// so a caller reads a whole record, asks `finish` once, and drops the record when that failed.
class CompactReader {
public:
    static constexpr bool reads = true;

    enum class Failure : u8 { end_of_data, bad_varint, bad_flag, bad_utf8, bad_option, bad_value };

    /// Containers whose elements would take more than about `max_memory` bytes in all are a bad value.
    explicit CompactReader(std::span<const u8> bytes, size_t max_memory = SIZE_MAX)
        : next(bytes.data()), end(next + bytes.size()), memory_left(max_memory) {}

    template <FitsIn<u8> T> void byte(T& value) { value = static_cast<T>(fixed<u8>()); }
    void flag(bool& value) { value = zero_or_one(Failure::bad_flag); }

    /// A number too large for a narrower field fails.
    void u16(FitsIn<::u16> auto& value) { narrow(value, varint(16)); }
    void u32(FitsIn<::u32> auto& value) { narrow(value, varint(32)); }
    void u64(FitsIn<::u64> auto& value) { narrow(value, varint(64)); }

    void z16(i16& value) { value = static_cast<i16>(from_zigzag(varint(16))); }
    void z32(i32& value) { value = static_cast<i32>(from_zigzag(varint(32))); }

    void f32(::f32& value) { value = fixed<::f32>(); }
    void f64(::f64& value) { value = fixed<::f64>(); }

    void raw(std::span<u8> value);
    void bytes(std::vector<u8>& value);
    /// Without a copy: `value` points into the input.
    void bytes(std::span<const u8>& value) { value = take(varint(64)); }
    void text(std::string& value);
    void path(std::filesystem::path& value);

    template <class T, class Each = as::Record> void opt(std::optional<T>& value, Each each = {}) {
        value.reset();
        if (zero_or_one(Failure::bad_option)) each(*this, value.emplace(T()));
    }

    template <class Each = as::Record> void array(auto& elements, Each each = {}) {
        for (auto& element : elements) each(*this, element);
    }

    /// Fails, after the elements, if their count is not `exact_count`.
    template <class List, class Each = as::Record>
    void seq(List& list, Each each = {}, std::optional<size_t> exact_count = {}) {
        using Element = typename List::value_type;
        const ::u64 count = varint(64);
        list.clear();
        if constexpr (requires { list.reserve(0); })
            if (count <= remaining()) list.reserve(std::min<::u64>(count, max_reserved / sizeof(Element)));
        elements<Element>(count, each, [&](Element&& element) { list.push_back(std::move(element)); });
        require(count == exact_count.value_or(count));
    }

    /// A sequence that must hold exactly the array's number of elements.
    template <class T, size_t size, class Each = as::Record>
    void seq(std::array<T, size>& list, Each each = {}) {
        size_t count = 0;
        elements<T>(varint(64), each, [&](T&& element) {
            if (count < size) list[count] = std::move(element);
            ++count;
        });
        require(count == size);
    }

    template <class Set, class Each = as::Record> void set(Set& set, Each each = {}) {
        using Element = typename Set::value_type;
        set.clear();
        elements<Element>(varint(64), each, [&](Element&& element) {
            charge(node_size);
            set.insert(std::move(element));
        });
    }

    /// If two entries have the same key, the later one stays.
    template <class Map, class Each = as::Record> void map(Map& map, auto key, Each value = {}) {
        using Entry = std::pair<typename Map::key_type, typename Map::mapped_type>;
        map.clear();
        elements<Entry>(varint(64), as::pair(key, value), [&](Entry&& entry) {
            charge(node_size);
            map.insert_or_assign(std::move(entry.first), std::move(entry.second));
        });
    }

    template <class Enum> void tag(Enum& value, Enum last) {
        value = static_cast<Enum>(position(static_cast<size_t>(last) + 1));
    }

    template <class Enum> void tag(Enum& value, std::type_identity_t<std::span<const Enum>> all) {
        value = all[position(all.size())];
    }

    template <class... Kinds, class Each = as::Record>
    void tag(std::variant<Kinds...>& value, Each each = {}) {
        const size_t chosen = position(sizeof...(Kinds));
        [&]<size_t... index>(std::index_sequence<index...>) {
            ((index == chosen ? each(*this, value.template emplace<index>()) : void()), ...);
        }
        (std::index_sequence_for<Kinds...>{});
    }

    /// Fails unless a rule of the record holds.
    void require(bool holds) {
        if (!holds) fail(Failure::bad_value);
    }

    bool ok() const { return !first_failure; }
    std::optional<Failure> failure() const { return first_failure; }
    size_t remaining() const { return end - next; }

    /// The first failure as a sentence. Bytes that are left over are no failure.
    Result<void> finish() const;

private:
    /// What a count alone may make the reader allocate, in bytes.
    static constexpr size_t max_reserved = 1 << 20;
    /// What an entry of a set or a map takes besides its value.
    static constexpr size_t node_size = 48;

    void charge(size_t size) {
        require(size <= memory_left);
        memory_left -= std::min(size, memory_left);
    }

    void fail(Failure failure);
    std::span<const u8> take(::u64 size);
    ::u64 long_varint(unsigned width);
    size_t position(size_t count);

    ::u64 varint(unsigned width) { return next != end && *next < 0x80 ? *next++ : long_varint(width); }
    static ::u64 from_zigzag(::u64 value) { return value >> 1 ^ -(value & 1); }

    template <class T> T fixed() {
        if (remaining() >= sizeof(T)) return load<T>(std::exchange(next, next + sizeof(T)));
        fail(Failure::end_of_data);
        return {};
    }

    bool zero_or_one(Failure otherwise) {
        const u8 value = fixed<u8>();
        if (value > 1) fail(otherwise);
        return value == 1;
    }

    template <class T> void narrow(T& field, ::u64 value) {
        if constexpr (sizeof(T) < sizeof value) require(value >> 8 * sizeof(T) == 0);
        field = static_cast<T>(value);
    }

    /// Every element takes a byte at least, so the input's size bounds the loop whatever the count says.
    template <class T> void elements(::u64 count, auto each, auto keep) {
        const size_t possible = remaining();
        for (::u64 i = 0; i < count && ok(); ++i) {
            T element{};
            each(*this, element);
            if (i >= possible) fail(Failure::end_of_data);
            charge(sizeof element);
            if (ok()) keep(std::move(element));
        }
    }

    const u8* next;
    const u8* end;
    size_t memory_left;
    std::optional<Failure> first_failure;
};

template <class Each = as::Record> Result<std::vector<u8>> encode_compact(const auto& value, Each each = {}) {
    CompactWriter writer;
    each(writer, value);
    return writer.finish();
}

template <class T, class Each = as::Record>
Result<T> decode_compact(std::span<const u8> bytes, Each each = {}) {
    CompactReader reader(bytes);
    T value{};
    each(reader, value);
    TRY(reader.finish());
    return value;
}

} // namespace base
