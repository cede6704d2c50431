// A picture that the presenter holds for the menus.
#pragma once

#include <memory>

#include "base/types.h"

namespace frontend::gui {

struct TextureInfo {
    u64 id = 0;
    u32 width = 0, height = 0;
};

/// Made by `load_texture`. The presenter is told to free the picture once the last copy is gone.
using Texture = std::shared_ptr<const TextureInfo>;

} // namespace frontend::gui
