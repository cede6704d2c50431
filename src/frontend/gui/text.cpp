/*
 * Measures, breaks, shortens and paints text. A paragraph goes through `wrapped`, which gives its
 * lines, then `size_of`, then `add_text`, which takes the room in the layout, and last
 * `paint_lines`, which is skipped when the room is out of view. Single lines go through
 * `paint_line` instead, which cuts what is too wide. Lines are views into the text they came from,
 * so that text has to live until they are painted.
 */
#include "frontend/gui/text.h"

#include "base/text.h"
#include "frontend/gui/context.h"
#include "frontend/gui/strokes.h"

namespace frontend::gui {

namespace {

constexpr std::string_view ellipsis = "…";
constexpr f32 tag_padding = 6;

using Lines = std::vector<std::string_view>;

// The fonts have to be loaded in the order of `Face`, whose value is the index.
ImFont& font_of(TextStyle style) {
    return *current().fonts[static_cast<size_t>(style.face)];
}

const char* end_of(std::string_view text) {
    return text.data() + text.size();
}

size_t first_character_size(std::string_view text) {
    return ImTextCountUtf8BytesFromChar(text.data(), end_of(text));
}

/// How many bytes of the text fit.
size_t part_that_fits(std::string_view text, TextStyle style, f32 width) {
    const char* rest = nullptr;
    // The wrap width of 0 turns off the toolkit's own line breaking, so it stops at the first
    // character that has no room, and `rest` points there.
    font_of(style).CalcTextSizeA(font_height(style.size), width, 0, text.data(), end_of(text), &rest);
    return rest - text.data();
}

// Adds the ellipsis in any case, so call it only for text that has to be cut. When there is no
// room beside the ellipsis, that is all that remains.
std::string shortened(std::string_view text, TextStyle style, f32 width, Cut cut) {
    const f32 room = width - text_width(ellipsis, style);
    if (cut == Cut::end)
        return fmt::format("{}{}", text.substr(0, part_that_fits(text, style, room)), ellipsis);
    // At the start, what goes is measured, not what stays. The part that fits into the surplus is
    // a little too small, so one more character goes. With characters 10 wide, a text of 100, a
    // width of 55 and an ellipsis of 10, the surplus is 55: five characters fit into it, a sixth
    // goes too, and the 40 that stay have room.
    text.remove_prefix(part_that_fits(text, style, text_width(text, style) - room));
    if (!text.empty()) text.remove_prefix(first_character_size(text));
    return fmt::format("{}{}", ellipsis, text);
}

/// Where to break the text: at the last space that fits. A word that is wider than a line, and text without
/// spaces, is broken anywhere.
size_t line_break(std::string_view text, TextStyle style, f32 width) {
    // The margin lets a text pass whose width equals the limit but for rounding.
    const size_t fitting = part_that_fits(text, style, width + 0.01f);
    if (fitting == text.size()) return fitting;
    // The search includes the character just after the part that fits, since a space there takes
    // no room on the line. In "one two three", both 7 and 9 fitting bytes give "one two".
    const size_t space = text.rfind(' ', fitting);
    // A space at the very start is no place to break, as the line would be empty. At least one
    // character is always taken, however narrow the width; without that, the loop in `wrapped`
    // would not end.
    return space != text.npos && space > 0 ? space : std::max(fitting, first_character_size(text));
}

// Gives an empty line for an empty paragraph, so that blank lines keep their height.
Lines wrapped(std::string_view text, TextStyle style, f32 width) {
    Lines lines;
    for (std::string_view rest : base::split(text, '\n')) {
        do {
            lines.push_back(rest.substr(0, rest.empty() ? 0 : line_break(rest, style, width)));
            // The spaces at a break belong to neither line. If nothing else follows them, the
            // search finds nothing, and the minimum ends the paragraph.
            rest.remove_prefix(std::min(rest.find_first_not_of(' ', lines.back().size()), rest.size()));
        } while (!rest.empty());
    }
    return lines;
}

ImVec2 size_of(const Lines& lines, TextStyle style) {
    f32 width = 0;
    for (const std::string_view line : lines) width = std::max(width, text_width(line, style));
    // Rounded up, so that the box is not narrower than its widest line.
    return {std::ceil(width), lines.size() * line_height(style)};
}

void paint_whole(ImDrawList& layer, std::string_view line, TextStyle style, ImRect box, f32 align) {
    if (line.empty()) return;
    const f32 height = font_height(style.size);
    // At the left end the slack makes no difference, which saves measuring the line.
    const f32 slack = align == 0 ? 0 : box.GetWidth() - text_width(line, style);
    const ImVec2 corner = box.Min + ImVec2(slack * align, (box.GetHeight() - height) / 2);
    layer.AddText(&font_of(style), height, corner, in_force(style.color), line.data(), end_of(line));
}

void paint_lines(ImDrawList& layer, const Lines& lines, TextStyle style, ImRect box, f32 align) {
    // From here on the box is as high as one line, and moves down by that much after each.
    box.Max.y = box.Min.y + line_height(style);
    for (const std::string_view line : lines) {
        paint_whole(layer, line, style, box, align);
        box.TranslateY(line_height(style));
    }
}

/// Takes up room for the text, and says where. Gives nothing when that is scrolled away.
std::optional<ImRect> add_text(std::string_view text, ImVec2 size) {
    ImGui::Dummy(size);
    const ImRect box = GImGui->LastItemData.Rect;
    // Done before the check below, so that text which is scrolled away is listed as well.
    list_text(text, box);
    return ImGui::IsItemVisible() ? std::optional(box) : std::nullopt;
}

f32 or_rest_of_row(f32 width) {
    // In a row that is full already, a width of 1 is left, never 0 or less.
    return width > 0 ? width : std::max(ImGui::GetContentRegionAvail().x, 1.0f);
}

} // namespace

f32 line_height(TextStyle style) {
    return font_height(style.size) + 2;
}

f32 text_width(std::string_view text, TextStyle style) {
    // An empty view may hold a null pointer, and the toolkit takes a null end to mean that the
    // text runs up to a zero byte.
    if (text.empty()) return 0;
    return font_of(style).CalcTextSizeA(font_height(style.size), FLT_MAX, 0, text.data(), end_of(text)).x;
}

ImVec2 text_size(std::string_view text, TextStyle style, f32 max_width) {
    return size_of(wrapped(text, style, max_width), style);
}

void text(std::string_view text, TextStyle style, f32 width) {
    const Lines lines = wrapped(text, style, or_rest_of_row(width));
    if (const auto box = add_text(text, size_of(lines, style)))
        paint_lines(*ImGui::GetWindowDrawList(), lines, style, *box, 0);
}

void centered_text(std::string_view text, TextStyle style) {
    const f32 width = or_rest_of_row(0);
    const Lines lines = wrapped(text, style, width);
    // Takes the whole width, not that of the text, as the lines are centred within their box.
    if (const auto box = add_text(text, {width, size_of(lines, style).y}))
        paint_lines(*ImGui::GetWindowDrawList(), lines, style, *box, 0.5f);
}

// `max_lines` has to be at least 1, because the last line that stays is replaced.
void short_text(std::string_view text, TextStyle style, size_t max_lines) {
    const f32 width = or_rest_of_row(0);
    Lines lines = wrapped(text, style, width);
    const bool too_long = lines.size() > max_lines;
    // Holds the characters of the last line, which `lines` only points to, so it has to live until
    // they are painted.
    std::string last;
    if (too_long) {
        lines.resize(max_lines);
        // Goes back to where the last line starts in the whole text, and takes it up to the end of
        // its paragraph. The cut can then fall within the word that had been moved to the next
        // line, which fills the width better.
        const std::string_view rest = text.substr(lines.back().data() - text.data());
        last = shortened(rest.substr(0, rest.find('\n')), style, width, Cut::end);
        lines.back() = last;
    }
    if (const auto box = add_text(text, size_of(lines, style)))
        paint_lines(*ImGui::GetWindowDrawList(), lines, style, *box, 0);
    if (too_long) help(text);
}

// `pen` is where the next piece starts, counted from the corner. All rows are as high as the
// tallest style needs, so that pieces of different size share one middle.
void phrases(std::initializer_list<Phrase> parts, f32 distance) {
    const f32 width = or_rest_of_row(0);
    f32 height = 0;
    for (const Phrase& part : parts) height = std::max(height, line_height(part.style));

    const ImVec2 corner = ImGui::GetCursorScreenPos();
    ImVec2 pen(0, 0), size(0, height);
    for (auto [rest, style] : parts) {
        while (!rest.empty()) {
            // The first line of a phrase gets what the one before it left over: at a width of 100
            // and a distance of 6, after a phrase of 40, that is 54.
            const std::string_view line = rest.substr(0, line_break(rest, style, width - pen.x));
            const ImVec2 end = pen + ImVec2(std::ceil(text_width(line, style)), height);
            const bool ends_a_word = line.size() == rest.size() || rest[line.size()] == ' ';
            // A piece that would split a word, or reach past the edge, is tried again at the start
            // of the next row. There it is painted whatever it is, so that the loop gets on.
            if (pen.x == 0 || (ends_a_word && end.x <= width)) {
                const ImRect box(corner + pen, corner + end);
                paint_whole(*ImGui::GetWindowDrawList(), line, style, box, 0);
                list_text(line, box);
                size = ImMax(size, end);
                rest.remove_prefix(std::min(rest.find_first_not_of(' ', line.size()), rest.size()));
            }
            pen = rest.empty() ? ImVec2(end.x + distance, pen.y) : ImVec2(0, end.y);
        }
    }
    // Only now is the room taken, as one item around all pieces. This moves the cursor, which is
    // why the corner was read before.
    ImGui::Dummy(size);
}

void label(std::string_view text, TextStyle style, f32 max_width, Cut cut) {
    // Rounding up keeps a label that has enough room from being cut over a fraction of a point.
    const f32 whole = std::ceil(text_width(text, style)), width = std::min(whole, or_rest_of_row(max_width));
    const auto box = add_text(text, {width, control_height});
    if (box) paint_line(*ImGui::GetWindowDrawList(), text, style, box->Min, box->Max, 0, cut);
    if (width < whole) help(text);
}

void centered_label(std::string_view text, TextStyle style, f32 width) {
    const Lines lines = wrapped(text, style, width);
    auto box = add_text(text, {width, control_height});
    if (!box) return;
    constexpr size_t most_lines = 2;
    if (lines.size() > most_lines)
        return paint_line(*ImGui::GetWindowDrawList(), text, style, box->Min, box->Max, 0.5f);
    // The lines are centred on the box even if they are higher: two plain ones take 36 points, so
    // they start 4 above a box of 28.
    box->Min.y = box->GetCenter().y - size_of(lines, style).y / 2;
    paint_lines(*ImGui::GetWindowDrawList(), lines, style, *box, 0.5f);
}

f32 tag_width(std::string_view text) {
    return std::ceil(text_width(text, style::tiny)) + 2 * tag_padding;
}

void tag(std::string_view text, Color color) {
    const auto box = add_text(text, {std::min(tag_width(text), or_rest_of_row(0)), line_height(style::tiny)});
    if (!box) return;
    ImDrawList& layer = *ImGui::GetWindowDrawList();
    layer.AddRectFilled(box->Min - ImVec2(0, 1), box->Max + ImVec2(0, 1), with_alpha(color, 34), 4);
    const ImVec2 inset(tag_padding, 0);
    paint_line(layer, text, style::tiny.in(color), box->Min + inset, box->Max - inset, 0.5f);
}

// Speaks of the item added last, so call it right after that one. The parameter is not called
// `text`, as that would hide the function which paints the words.
void help(std::string_view words) {
    constexpr ImVec2 padding(10, 8);
    constexpr f32 max_width = 320;
    if (words.empty() || !ImGui::IsItemHovered(ImGuiHoveredFlags_ForTooltip) || ImGui::IsItemActive()) return;
    // What the keyboard chose stays chosen when the wheel scrolls it away.
    if (!ImGui::IsItemVisible()) return;
    // Until the mouse moves on, the help would cover what its click brought up.
    if (!GImGui->NavCursorVisible && ImGui::GetMousePos() == ImGui::GetIO().MouseClickedPos[0]) return;

    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, padding);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, control_rounding);
    if (ImGui::BeginTooltip()) {
        paint_shadow();
        // On a narrow screen the padding and the margins come off first: a screen of 340 points
        // leaves 304 for the words.
        text(words, {}, std::min(max_width, ImGui::GetIO().DisplaySize.x - 2 * (padding.x + screen_margin)));
        ImGui::EndTooltip();
    }
    // Stands outside the condition because both styles were pushed whether or not the tooltip
    // opened.
    ImGui::PopStyleVar(2);
}

void paint_line(ImDrawList& layer, std::string_view text, TextStyle style, ImVec2 min, ImVec2 max, f32 align,
                Cut cut) {
    text = text.substr(0, text.find('\n'));
    if (text.empty()) return;
    // Up to half a point too much is let through, so that rounding alone never costs a text its
    // end.
    if (const f32 width = max.x - min.x; text_width(text, style) > width + 0.5f)
        paint_whole(layer, shortened(text, style, width, cut), style, {min, max}, align);
    else
        paint_whole(layer, text, style, {min, max}, align);
}

void paint_badge(ImDrawList& layer, std::string_view text, ImVec2 anchor, ImVec2 offset, BadgeLook look) {
    const ImVec2 screen = ImGui::GetIO().DisplaySize;
    const Lines lines = wrapped(text, look.text, screen.x - 2 * (look.padding.x + screen_margin));
    const ImVec2 size = size_of(lines, look.text) + look.padding * 2;
    // The anchor shares out the free room: with (1, 1) and an offset of (-8, -8), a badge of 200
    // by 28 on a screen of 1280 by 720 gets its corner at (1072, 684).
    const ImVec2 corner = ImFloor((screen - size) * anchor + offset);

    layer.AddRectFilled(corner, corner + size, look.fill, look.rounding);
    stroke_rect(layer, corner, corner + size, look.stroke, look.rounding, look.stroke_width);
    paint_lines(layer, lines, look.text, {corner + look.padding, corner + size - look.padding}, anchor.x);
    list_text(text, {corner, corner + size});
}

} // namespace frontend::gui
