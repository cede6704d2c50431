/*
 * Lays out tools in a row. `toolbar` aligns them at their wished widths if they fit; otherwise
 * `fill_rows` squeezes them by what they can spare, or halves the list until a part fits or is a
 * single tool. Every row ends in `show_row`, which calls each tool's `show` with its final width.
 */
#include "frontend/gui/toolbar.h"

#include <cmath>

#include "frontend/gui/context.h"
#include "frontend/gui/layout.h"
#include "frontend/gui/text.h"

namespace frontend::gui {

namespace {

constexpr f32 distance = 6;

f32 spare_of(std::span<const Tool> tools) {
    f32 spare = 0;
    for (const Tool& tool : tools) spare += tool.spare;
    return spare;
}

/// Shares `extra` points out among the tools. If it is negative, each tool shrinks in proportion to what it
/// can spare.
void show_row(std::span<const Tool> tools, f32 extra) {
    for (size_t i = 0; i < tools.size(); ++i) {
        // Dividing by what the remaining tools can spare lets the later ones take up the rounding:
        // with -7 points and two tools that spare 12 each, the shares are floor(-3.5) = -4 and
        // then -3.
        const f32 share = std::floor(extra < 0 ? extra * tools[i].spare / spare_of(tools.subspan(i))
                                               : extra / (tools.size() - i));
        extra -= share;
        if (i > 0) beside(distance);
        tools[i].show(tools[i].width + share);
    }
}

void fill_rows(std::span<const Tool> tools) {
    const f32 extra = room() - toolbar_width(tools);
    if (tools.size() == 1 || extra >= -spare_of(tools)) return show_row(tools, extra);
    // Five tools become rows of two and three.
    fill_rows(tools.first(tools.size() / 2));
    fill_rows(tools.subspan(tools.size() / 2));
}

} // namespace

Tool button_tool(std::string name, std::function<void()> click, ButtonLook look, std::string_view help_text) {
    return {std::max(button_width(shown_part(name), look.text_size), look.width), [=](f32 width) mutable {
                look.width = width;
                if (button(name, look)) click();
                help(help_text);
            }};
}

f32 toolbar_width(std::span<const Tool> tools) {
    f32 width = 0;
    for (const Tool& tool : tools) width += tool.width + (width > 0 ? distance : 0);
    return width;
}

void toolbar(std::span<const Tool> tools) {
    if (toolbar_width(tools) > room()) return fill_rows(tools);
    align(toolbar_width(tools));
    show_row(tools, 0);
}

} // namespace frontend::gui
