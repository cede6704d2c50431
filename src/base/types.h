// The number types and the few one-line tools that every folder uses.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;
using f32 = float;
using f64 = double;

/// Joins lambdas into one visitor for `std::visit`.
template <class... Cases> struct overloaded : Cases... { using Cases::operator()...; };
template <class... Cases> overloaded(Cases...) -> overloaded<Cases...>;

/// `T` or `const T`: lets one field list serve writing and reading alike.
template <class P, class T>
concept Like = std::same_as<std::remove_const_t<P>, T>;

/// The `count` bits (1 to 32) of `value` from bit `low` upwards.
constexpr u32 bits(u32 value, unsigned low, unsigned count) {
    return (value >> low) & (~u32{0} >> (32 - count));
}

constexpr bool bit(u32 value, unsigned index) {
    return ((value >> index) & 1) != 0;
}

/// The low `width` bits (1 to 32) of `value` as a signed number.
constexpr i32 sign_extend(u32 value, unsigned width) {
    return static_cast<i32>(value << (32 - width)) >> (32 - width);
}

/// The result has 64 bits, so that a guest's 0xFFFFFFFF does not round up to 0.
constexpr u64 align_up(u64 value, u64 step) {
    return (value + step - 1) / step * step;
}

constexpr u64 align_down(u64 value, u64 step) {
    return value / step * step;
}
