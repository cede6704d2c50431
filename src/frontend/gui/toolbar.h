// A row of buttons that makes do with any width.
#pragma once

#include <functional>
#include <vector>

#include "frontend/gui/controls.h"

namespace frontend::gui {

/// One thing in a toolbar.
struct Tool {
    /// What it would like.
    f32 width = 0;
    /// With what it gets.
    std::function<void(f32 width)> show;
    /// What it can do without: a button, of the space around its text.
    f32 spare = 12;
};

/// `look.width` is the least that it would like. `help` must outlive the tool.
Tool button_tool(std::string name, std::function<void()> click, ButtonLook look = {},
                 std::string_view help = {});

f32 toolbar_width(std::span<const Tool> tools);

/// At the right end of the row. Where that is too short the tools move closer, and then share several rows.
void toolbar(std::span<const Tool> tools);

} // namespace frontend::gui
