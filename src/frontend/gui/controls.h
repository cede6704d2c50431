// What the user clicks, drags and types into. A control's name is its identity: two of the same name in one
// window each need an `Identity` around them, and one whose text changes is named "text###identity". Those
// that edit a value say whether they changed it.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "frontend/gui/theme.h"

namespace frontend::gui {

// Buttons and choices

enum class Emphasis : u8 { normal, accent, quiet };

struct ButtonLook {
    Emphasis emphasis = Emphasis::normal;
    /// 0 fits the text.
    f32 width = 0;
    f32 height = control_height;
    f32 text_size = style::plain.size;
    /// Shown in place of the name.
    std::optional<std::string_view> shows;
    bool enabled = true;
    /// Enter clicks it while its window is in front and no other control has the keyboard.
    bool is_default = false;
};

bool button(std::string_view name, ButtonLook look = {});
f32 button_width(std::string_view text, f32 text_size = style::plain.size);

enum class Naming : u8 { shown, hidden };

/// A box with a tick, and the name after it.
bool checkbox(std::string_view name, bool& ticked, Naming naming = Naming::shown);

/// True when it is clicked.
bool radio_button(std::string_view name, bool selected);

// Rows of a form: the name on the left, the control on the right

bool toggle(std::string_view name, bool& on);

bool drop_down(std::string_view name, std::span<const std::string_view> choices, size_t& chosen);

struct Range {
    u32 min = 0, max = 0;
    /// The printf format of the number beside the bar, which can be typed too.
    const char* format = "%u";
    /// While the bar is dragged, only the slider shows the new value.
    bool sets_on_release = false;
};

/// A value outside the range stays until it is edited.
bool slider(std::string_view name, u32& value, Range range);

/// From 0 to 1. `shown` stands beside the bar.
bool slider(std::string_view name, f32& value, std::string_view shown = {});

/// Starts a row for the fields below, or for anything else that is to stand in the controls' column.
void form_label(std::string_view text);

// Fields

/// The number can be typed, or dragged sideways: it changes by a quarter for each point.
bool number_field(std::string_view name, u32& value, Range range, f32 width = fill);

struct FieldLook {
    /// Shown while the field is empty.
    std::string_view hint;
    f32 width = fill;
    /// More than one makes it a box of several lines.
    u32 rows = 1;
    std::optional<size_t> max_characters;
    /// For a field of one line: the only characters that can be typed. If this is empty, all can.
    std::u16string_view keys;
    Face face = Face::regular;
    bool password = false;
    /// Whether the field gets the keyboard in this frame. If its text has changed meanwhile, all of it is
    /// selected.
    bool takes_focus = false;
    /// Whether the field keeps the keyboard when Enter is pressed.
    bool keeps_focus = false;
};

/// Whether a field that fills the row would show all of the text.
bool fits_field(std::string_view text);

/// True when Enter is pressed in a field of one line.
bool text_field(std::string_view name, std::string& text, FieldLook look = {});

// Waiting

/// `fraction` is held between 0 and 1.
void progress_bar(f32 fraction, std::string_view text, f32 width = fill);

inline constexpr f32 spinner_side = 18;
void spinner();

} // namespace frontend::gui
