// A layer as bytes, for the journal and for saved states.
#pragma once

#include <span>

#include "base/result.h"
#include "core/saves/save_layer.h"

namespace core {

/// The pages follow the plan, and stay where they are in the layer.
struct LayerBytes {
    std::vector<u8> plan;
    std::vector<std::span<const u8>> pages;
};

LayerBytes bytes_of_layer(const SaveLayer& layer);

/// They may come from outside, and go on behind the layer. Whatever passes is something that a title could
/// have done to its save.
base::Result<SaveLayer> layer_of_bytes(std::span<const u8> bytes);

} // namespace core
