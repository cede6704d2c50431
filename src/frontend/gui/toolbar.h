// A row of buttons that makes do with any width.
#pragma once

#include <functional>
#include <vector>

#include "frontend/gui/controls.h"

namespace frontend::gui {

/// One thing in a toolbar.
struct Tool {
    /// The width that the tool would like.
    f32 width = 0;
    /// Shows the tool with the width that it gets.
    std::function<void(f32 width)> show;
    /// By how much the tool may shrink. A button gives up space around its text.
    f32 spare = 12;
};

/// `look.width` is the least that it would like. `help` must outlive the tool.
Tool button_tool(std::string name, std::function<void()> click, ButtonLook look = {},
                 std::string_view help = {});

f32 toolbar_width(std::span<const Tool> tools);

/// Shows the tools at the right end of the row. Where that is too short they move closer together, and then
/// share several rows.
void toolbar(std::span<const Tool> tools);

} // namespace frontend::gui
