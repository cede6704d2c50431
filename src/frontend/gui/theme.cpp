/*
 * Sets the toolkit's own style, so that the widgets it paints by itself match the controls painted
 * here. Colours come from one table, and measures from the constants in the header.
 */
#include "frontend/gui/theme.h"

#include <utility>

namespace frontend::gui {

namespace {

constexpr std::pair<ImGuiCol, Color> toolkit_colors[] = {
    {ImGuiCol_Text, color::text},
    {ImGuiCol_TextDisabled, with_alpha(color::weak_text, 170)},
    {ImGuiCol_TextSelectedBg, with_alpha(color::accent, 130)},
    {ImGuiCol_InputTextCursor, color::strong_text},
    {ImGuiCol_WindowBg, color::window},
    {ImGuiCol_PopupBg, color::popup},
    {ImGuiCol_TitleBg, color::title_bar},
    {ImGuiCol_TitleBgActive, color::title_bar},
    {ImGuiCol_TitleBgCollapsed, color::title_bar},
    {ImGuiCol_Border, color::outline},
    {ImGuiCol_Separator, color::outline},
    {ImGuiCol_SeparatorHovered, color::accent},
    {ImGuiCol_SeparatorActive, color::accent},
    {ImGuiCol_FrameBg, color::well},
    {ImGuiCol_FrameBgHovered, color::well},
    {ImGuiCol_FrameBgActive, color::well},
    {ImGuiCol_ScrollbarGrab, color::track.resting},
    {ImGuiCol_ScrollbarGrabHovered, color::track.hovered},
    {ImGuiCol_ScrollbarGrabActive, color::track.held},
    {ImGuiCol_ResizeGripHovered, color::accent},
    {ImGuiCol_ResizeGripActive, color::accent},
    {ImGuiCol_NavCursor, color::focus},
};

} // namespace

void apply_theme(ImGuiStyle& toolkit) {
    // Clears all colours first, so whatever the table leaves out is transparent and the toolkit
    // paints nothing visible with it.
    for (ImVec4& color : toolkit.Colors) color = {};
    // `use` is the toolkit's index of the colour, so the order of the table does not matter.
    for (const auto& [use, color] : toolkit_colors) toolkit.Colors[use] = ImColor(color);

    toolkit.FontSizeBase = font_height(style::plain.size);
    // Makes a framed widget as high as a control: the plain size of 13 gives a font height of 16,
    // and 6 points above and below add up to 28. The font size has to be set before this.
    toolkit.FramePadding = {10, (control_height - toolkit.FontSizeBase) / 2};
    toolkit.ItemSpacing = spacing;
    toolkit.WindowPadding = window_padding;
    toolkit.WindowRounding = panel_rounding;
    toolkit.PopupRounding = toolkit.FrameRounding = control_rounding;
    toolkit.WindowMenuButtonPosition = ImGuiDir_None;
    toolkit.ScrollbarSize = 12;
    toolkit.DisabledAlpha = 0.48f;
    toolkit.DisplaySafeAreaPadding = {screen_margin, screen_margin};
    // `help` goes by these flags when it asks for a tooltip: it waits a moment, and appears over
    // disabled controls too.
    toolkit.HoverFlagsForTooltipMouse = ImGuiHoveredFlags_DelayNormal | ImGuiHoveredFlags_AllowWhenDisabled;
    toolkit.CircleTessellationMaxError = 0.1f;
    // Lines from the atlas are right at one scale only, and would be taken for letters.
    toolkit.AntiAliasedLinesUseTex = false;
}

} // namespace frontend::gui
