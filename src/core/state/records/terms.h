// The terms that several saved records share.
#pragma once

#include <bit>
#include <map>

#include "base/compact.h"
#include "core/kernel/object.h"

namespace core {

/// Also knows the title's handles: `saved::handle` writes them for objects that services keep.
struct StateWriter : base::CompactWriter {
    explicit StateWriter(const HandleTable& title_handles) : handles(title_handles) {}

    /// The title's lowest handle to the object. Once all are closed, the object's id, which is lower than any
    /// handle.
    Handle name_of(ObjectId object) const {
        std::optional<Handle> lowest;
        for (const auto& [handle, target] : handles.targets)
            if (target == object) lowest = std::min(handle, lowest.value_or(handle));
        return lowest.value_or(object);
    }

    const HandleTable& handles;
};

namespace saved {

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

/// Writes or reads all the values with the same term.
void all(auto& a, auto each, auto&... values) {
    (each(a, values), ...);
}

/// Stands for a list or an optional value that is in the format, but that this console never has.
void nothing(auto& a) {
    u8 count = 0;
    a.byte(count);
    a.require(count == 0);
}

/// For an object that a service keeps, where the format has the title's handle to it. The object's id, which
/// a load needs, is saved as well: in the next field, or among the named facts.
auto handle(auto& a) {
    return [&](auto& each, auto& object) {
        if constexpr (requires { a.name_of(object); })
            each.u32(a.name_of(object));
        else
            each.u32(object);
    };
}

} // namespace saved

} // namespace core
