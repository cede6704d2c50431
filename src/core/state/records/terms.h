// The terms that several saved records share.
#pragma once

#include <bit>
#include <map>

#include "base/compact.h"

namespace core::saved {

inline constexpr auto words = base::as::array(base::as::u32);
inline constexpr auto floats = base::as::array(base::as::f32);

/// A value that is saved as another type with the same bytes.
template <class Saved> constexpr auto recast(auto each) {
    return [=]<class A, class T>(A& a, T& value) {
        auto saved = std::bit_cast<Saved>(value);
        each(a, saved);
        if constexpr (A::reads) value = std::bit_cast<T>(saved);
    };
}

/// A hash map, written in the order of its keys so that equal consoles give equal bytes.
template <class A, class Map> void hash_map(A& a, Map& map, auto key, auto value) {
    if constexpr (A::reads)
        a.map(map, key, value);
    else
        a.map(std::map(map.begin(), map.end()), key, value);
}

/// Codes each of the values with one term.
void all(auto& a, auto each, auto&... values) {
    (each(a, values), ...);
}

} // namespace core::saved
