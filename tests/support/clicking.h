// A user in front of the menus, who finds controls by their names and works them through the window's real
// input events. Every action runs the frames that it needs, and throws if the control is missing or cannot be
// reached.
#pragma once

#include <set>

#include "frontend/ui/frame.h"
#include "support/finding.h"
#include "support/playing.h"

/// A control or a text. Without `window`, the last drawn window that has it is meant.
struct Target {
    Target(const char* element) : name(element) {}
    Target(std::string element, std::string in_window = "", size_t index = 0)
        : name(std::move(element)), window(std::move(in_window)), nth(index) {}

    std::string name;
    /// The title of the window that it is in.
    std::string window;
    /// Which one it is, if several there have the name.
    size_t nth = 0;
};

struct Clicking : Playing {
    explicit Clicking(platform::PixelSize size = {800, 960});

    /// Enough frames for windows to appear and find their size.
    void settle();
    /// Runs frames until the condition holds, for what workers do.
    void wait_until(const std::function<bool()>& condition);

    /// Null when the last frame had none. A control goes before a text of the same name.
    const frontend::gui::Element* find(const Target& target) const;
    Finding shows(const Target& target) const;
    std::string value_of(const Target& target) const { return get(target).value; }
    bool is_enabled(const Target& target) const { return get(target).enabled; }

    /// Turns the wheel until the target is in view, and moves the mouse to that `part` of its width.
    void point_at(const Target& target, f32 part = 0.5f);
    /// Leaves the mouse on the target until its help would show.
    void rest_on(const Target& target);
    void click(const Target& target, f32 part = 0.5f);
    /// Drags the target's middle by that many pixels.
    void drag(const Target& target, f32 right, f32 down = 0);
    /// Chooses an entry of a drop-down list.
    void choose(const Target& list, const std::string& entry);
    /// Clicks a field and replaces its text.
    void fill_in(const Target& field, const std::string& text);

    /// Sends the event and runs one frame.
    void send(const platform::WindowEvent& event);
    void move_mouse(f32 x, f32 y);
    void turn_wheel(f32 notches_up);
    void set_mouse_button(bool down);
    void press(platform::Key key, platform::Modifiers modifiers = {});
    void type(const std::string& text);

    /// The text of the settings file, with every change until now; empty while there is none.
    std::string saved_settings() const;

    /// The names of the window's controls that were shown at some time and never worked, with commas between.
    std::string untouched(const std::string& window) const;

    /// From now on only the menus run: `set_scene` may change what they see, and their commands are collected
    /// rather than run.
    void stage(std::function<void(frontend::UiFrame&)> set_scene = [](frontend::UiFrame&) {});
    std::vector<frontend::UiCommand> take_commands() { return std::exchange(commands, {}); }
    /// The command, if it is of this kind and the only one since the last time.
    template <class Command> std::optional<Command> take_command() {
        const auto taken = take_commands();
        if (taken.size() != 1 || !std::holds_alternative<Command>(taken[0])) return std::nullopt;
        return std::get<Command>(taken[0]);
    }

    // Only for staged frames.
    frontend::gui::Canvas canvas;
    std::function<void(const display::OverlayFrame&)> paint = [](const display::OverlayFrame&) {};

    /// What the desktop's picker answers, and the title that it was last opened with.
    platform::Picked pick = std::nullopt;
    std::string picker_title;

private:
    const frontend::gui::Element& get(const Target& target) const;
    void run_frame();

    std::function<void(frontend::UiFrame&)> scene;
    std::vector<frontend::UiCommand> commands;
    /// The controls that were shown, and those that worked, by window and name.
    std::set<std::pair<std::string, std::string>> seen, worked;
};
