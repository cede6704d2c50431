/*
 * Draws the two grids in which the player binds keys and gamepad buttons. Both go through
 * `binding_grid`, which lays out the cells, and differ in their names, in how a row finds its
 * binding, and in which field of `UiState` marks the waiting row. A click only marks a row as
 * waiting; the bindings themselves are read here and not changed.
 */
#include "frontend/ui/windows/bindings.h"

#include "frontend/input/controls.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

// In the order of `key_rows` and of `button_controls`.
constexpr std::string_view key_row_names[] = {
    "A",
    "B",
    "X",
    "Y",
    "L",
    "R",
    "Start",
    "Select",
    "D-pad up",
    "D-pad down",
    "D-pad left",
    "D-pad right",
    "Circle pad up",
    "Circle pad down",
    "Circle pad left",
    "Circle pad right",
    "ZL",
    "ZR",
    "C-stick up",
    "C-stick down",
    "C-stick left",
    "C-stick right",
};
// The circle pad and the C-stick have rows for keys only, so a row number means different things
// in the two grids.
constexpr std::string_view button_row_names[] = {
    "A",      "B",        "X",          "Y",          "L",           "R",  "Start",
    "Select", "D-pad up", "D-pad down", "D-pad left", "D-pad right", "ZL", "ZR",
};
// These compare only the lengths. Two names in the wrong order would still compile, and label each
// other's binding.
static_assert(std::size(key_row_names) == std::size(key_rows));
static_assert(std::size(button_row_names) == std::size(button_controls));

std::string_view label_of(platform::Key key) {
    const std::string_view name = name_of(key);
    // At most one prefix is cut off: "KeyA" becomes "A" and "ArrowUp" becomes "Up". Any other name
    // stays whole.
    for (const std::string_view prefix : {"Key", "Digit", "Arrow"})
        if (name.starts_with(prefix)) return name.substr(prefix.size());
    return name;
}

std::string_view label_of(platform::GamepadButton button) {
    constexpr std::string_view labels[] = {
        "unknown",    "Bottom face", "Right face", "C",          "Top face",      "Left face",   "Z",
        "LB / L1",    "RB / R1",     "LT / L2",    "RT / R2",    "Back / Select", "Start",       "Home",
        "Left stick", "Right stick", "D-pad up",   "D-pad down", "D-pad left",    "D-pad right",
    };
    // The button's value is the index, so the labels must follow the order of the enum, and a new
    // button needs a label at its place. There are 20, for the values 0 to 19.
    return labels[static_cast<size_t>(button)];
}

struct Grid {
    std::span<const std::string_view> names;
    std::function<std::string_view(size_t)> bound_to;
    std::string_view invitation;
    /// Only one row of both grids waits at a time.
    std::optional<size_t>&waiting, &waiting_elsewhere;
};

void binding_cell(const Grid& grid, size_t row, f32 width) {
    constexpr ImVec2 button_size(110, 20);
    // An empty optional equals no row, not even row 0.
    const bool waits = grid.waiting == row;
    gui::group(
        [&] {
            gui::text(grid.names[row], {}, width - button_size.x);
            gui::beside(0);
            gui::align(button_size.x);
            // The row's name stays the button's first argument while the text on it changes, so
            // the button remains the same one when it begins to wait.
            if (gui::button(grid.names[row],
                            {.emphasis = waits ? gui::Emphasis::accent : gui::Emphasis::normal,
                             .width = button_size.x,
                             .height = button_size.y,
                             .text_size = gui::style::small.size,
                             .shows = waits ? grid.invitation : grid.bound_to(row)})) {
                grid.waiting = row;
                grid.waiting_elsewhere.reset();
            }
        },
        width);
}

/// Two bindings side by side, or one where the window is too narrow for the longest names.
void binding_grid(const Grid& grid) {
    constexpr ImVec2 distance(12, 4);
    constexpr f32 min_cell_width = 220;
    // With 460 points of room, half is (460 - 12) / 2 = 224, enough for pairs. With 450 it is 219,
    // so each cell takes the whole 450.
    const f32 half = std::floor((gui::room() - distance.x) / 2);
    const bool in_pairs = half >= min_cell_width;
    const f32 width = in_pairs ? half : gui::room();

    // Both grids have rows with the same names, such as "A". Their lengths, 22 and 14, tell them
    // apart and so must stay different.
    const gui::Identity identity(grid.names.size());
    const gui::Spacing spacing(distance);
    for (size_t row = 0; row < grid.names.size(); ++row) {
        // Odd rows go to the right of the row before them, so the names read from left to right,
        // then down.
        if (in_pairs && row % 2 == 1) gui::beside(distance.x);
        binding_cell(grid, row, width);
    }
    gui::gap(6);
}

} // namespace

// The table holds pointers to members, through which a row finds its key in `keys`.
void key_binding_grid(const Keys& keys, UiState& ui) {
    binding_grid({key_row_names, [&](size_t row) { return label_of(keys.*key_rows[row]); }, "press a key…",
                  ui.binding_key, ui.binding_button});
}

void button_binding_grid(const PadButtons& pad, UiState& ui) {
    // The two waiting fields are swapped compared with the key grid, so that a click in one grid
    // ends the waiting in the other.
    binding_grid({button_row_names, [&](size_t row) { return label_of(pad.*button_controls[row].pad); },
                  "press a button…", ui.binding_button, ui.binding_key});
}

} // namespace frontend
