// A layer as bytes, for the journal and for saved states.
#pragma once

#include <span>

#include "base/compact.h"
#include "core/saves/save_layer.h"

namespace core {

/// `plan` has everything but the bytes of the pages, which follow it. `pages` points to them in the layer.
struct LayerBytes {
    std::vector<u8> plan;
    std::vector<std::span<const u8>> pages;
};

LayerBytes bytes_of_layer(const SaveLayer& layer);

/// The bytes may come from outside. The reader fails unless they are something that a title could have done
/// to its save.
SaveLayer read_layer(base::CompactReader& reader);

/// Encodes an entry's name as bytes, since titles choose names in any encoding.
inline constexpr auto name_as_bytes = [](auto& a, auto& name) {
    if constexpr (std::remove_cvref_t<decltype(a)>::reads) {
        std::span<const u8> bytes;
        a.bytes(bytes);
        name = base::text_of(bytes);
    } else {
        a.bytes(base::bytes_of(name));
    }
};

} // namespace core
