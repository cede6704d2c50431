/*
 * Drives the frontend as a user would, with synthetic window events, and finds its targets by name
 * among the elements that the interface lists in each frame. An event is followed by at least one
 * frame, and most actions end with a few more so that the next one sees a settled layout. Frames
 * come either from a scene that the test stages or from the application itself. Along the way it
 * records which controls appeared and which were pointed at.
 */
#include "support/clicking.h"

#include <fmt/ranges.h>

#include "base/disk_thread.h"
#include "base/files.h"
#include "frontend/attention.h"
#include "frontend/settings/store.h"
#include "frontend/start/windowed.h"
#include "frontend/ui/menus.h"
#include "frontend/ui/views.h"

using namespace std::chrono_literals;
using frontend::gui::Element;

Clicking::Clicking(platform::PixelSize size) : canvas{size} {
    open_window(size);
    app.window.gui->start_listing();
    // Replaces the system's file picker. The answer is already in the channel when the caller gets
    // it, so a test sets `pick` before it opens a picker.
    app.pickers.show = [this](const platform::Window&, const platform::PickerRequest& request) {
        picker_title = request.title;
        const base::Channel<platform::Picked> answer;
        answer.send(pick);
        return answer;
    };
}

void Clicking::stage(std::function<void(frontend::UiFrame&)> set_scene) {
    scene = std::move(set_scene);
    settle();
}

void Clicking::run_frame() {
    if (scene) {
        // A staged scene runs on a clock of its own, one frame period at a time, so it does not
        // depend on how fast the test runs.
        now += frontend::frame_period;
        frontend::UiFrame frame = gather_frame(app, canvas);
        scene(frame);
        const bool keys_navigate = !attention(app).on_game || frame.keyboard_request;
        paint(app.window.gui->run_frame(canvas, now, keys_navigate, [&] { show_menus(frame); }));
        commands.insert(commands.end(), frame.commands.begin(), frame.commands.end());
    } else {
        run_frames(1);
    }
    for (const Element& element : app.window.gui->elements())
        if (element.is_control) seen.emplace(element.window, element.name);
}

void Clicking::settle() {
    for (int frame = 0; frame < 4; ++frame) run_frame();
}

void Clicking::wait_until(const std::function<bool()>& condition) {
    const auto deadline = std::chrono::steady_clock::now() + 120s;
    // The condition is first tested after one frame. The deadline is in real time, and the short
    // sleep leaves room for work on other threads.
    for (run_frame(); !condition(); run_frame()) {
        if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("it never happened");
        std::this_thread::sleep_for(1ms);
    }
    settle();
}

// Controls win over other elements of the same name. Among namesakes only those of the window
// listed last count: with "OK" twice in one window and then once in another, `nth` 0 is the last
// one and `nth` 1 finds no control.
const Element* Clicking::find(const Target& target) const {
    for (const bool control : {true, false}) {
        std::vector<const Element*> namesakes;
        for (const Element& element : app.window.gui->elements()) {
            if (element.is_control != control || element.name != target.name) continue;
            if (!target.window.empty() && element.window != target.window) continue;
            if (!namesakes.empty() && namesakes.back()->window != element.window) namesakes.clear();
            namesakes.push_back(&element);
        }
        if (target.nth < namesakes.size()) return namesakes[target.nth];
    }
    return nullptr;
}

Finding Clicking::shows(const Target& target) const {
    if (find(target)) return {true};
    std::vector<std::string> names;
    for (const Element& element : app.window.gui->elements()) names.push_back(element.name);
    return not_found_among(names);
}

const Element& Clicking::get(const Target& target) const {
    if (const Element* element = find(target)) return *element;
    throw std::runtime_error(fmt::format("there is no {:?}, only {}", target.name, shows(target).instead));
}

void Clicking::send(const platform::WindowEvent& event) {
    on_window_event(app, event);
    run_frame();
}

void Clicking::move_mouse(f32 x, f32 y) {
    send(platform::CursorMoved{x, y});
}

void Clicking::turn_wheel(f32 notches_up) {
    // `send` has run one frame already; the second lets the scrolled positions arrive before they
    // are read again.
    send(platform::WheelTurned{.up = notches_up});
    run_frame();
}

void Clicking::set_mouse_button(bool down) {
    // Two presses in quick succession would be a double click.
    if (down) app.pacing.frame_clock = now += 400ms;
    send(platform::MouseButtonEvent{platform::MouseButton::left, down});
}

void Clicking::point_at(const Target& target, f32 part) {
    settle();
    for (int notches = 0; notches < 100; ++notches) {
        // A copy, because the frames that follow list the elements anew.
        const Element element = get(target);
        const auto [box, view] = std::pair(element.box, element.view);
        const f32 y = box.y + box.height / 2;
        const bool too_high = box.y<view.y, too_low = box.y + box.height> view.y + view.height;
        if (!too_high && !too_low) {
            worked.emplace(element.window, element.name);
            // `part` runs from 0 to 1 and stays a pixel inside the edges: a box at 100 that is 52
            // wide is hit at 101, 126 or 151 for 0, 0.5 and 1.
            return move_mouse(box.x + 1 + (box.width - 2) * part, y);
        }
        // The wheel scrolls what lies under the pointer, so that goes into the view first.
        move_mouse(view.x + 2, view.y + view.height / 2);
        turn_wheel(too_high ? 1 : -1);
    }
    throw std::runtime_error(fmt::format("{:?} cannot be scrolled to", target.name));
}

void Clicking::rest_on(const Target& target) {
    point_at(target);
    for (int frame = 0; frame < 40; ++frame) run_frame();
}

void Clicking::click(const Target& target, f32 part) {
    point_at(target, part);
    set_mouse_button(true);
    set_mouse_button(false);
    settle();
}

void Clicking::drag(const Target& target, f32 right, f32 down) {
    point_at(target);
    set_mouse_button(true);
    move_mouse(app.held.cursor.x + right, app.held.cursor.y + down);
    // One more frame with the button held, so that the drag is seen at its new place before the
    // release.
    run_frame();
    set_mouse_button(false);
    settle();
}

void Clicking::choose(const Target& list, const std::string& entry) {
    click(list);
    // The opened list is found before namesakes in windows listed earlier, by the rule in `find`.
    click(entry);
}

void Clicking::fill_in(const Target& field, const std::string& text) {
    click(field);
    press(platform::Key::KeyA, {.control = true});
    press(platform::Key::Backspace);
    type(text);
}

void Clicking::press(platform::Key key, platform::Modifiers modifiers) {
    const std::string_view name = name_of(key);
    // "KeyA" gives 'a'; a key whose name does not start with "Key" gives 0.
    const char letter = name.starts_with("Key") ? base::ascii_lower(name).back() : 0;
    send(platform::KeyEvent{key, true, false, modifiers, letter});
    send(platform::KeyEvent{key, false, false, {}, letter});
    settle();
}

void Clicking::type(const std::string& text) {
    send(platform::TextTyped{text});
    settle();
}

std::string Clicking::saved_settings() const {
    // Settings may still be waiting to be written, so the file is read only after the pending disk
    // jobs. A missing file reads as empty.
    base::finish_disk_jobs();
    return base::read_text_file(*frontend::settings_path()).value_or("");
}

// Pointing at a control is enough to count as touched, and controls that share window and name
// count as one.
std::string Clicking::untouched(const std::string& window) const {
    std::vector<std::string> names;
    for (const auto& control : seen)
        if (control.first == window && !worked.contains(control)) names.push_back(control.second);
    return fmt::to_string(fmt::join(names, ", "));
}
