#include "frontend/gui/gui.h"

#include <algorithm>

#include "frontend/gui/context.h"
#include "frontend/gui/input.h"
#include "frontend/gui/meshes.h"
#include "platform/clipboard.h"

namespace frontend::gui {

namespace {

constexpr int max_texture_side = 8192;

void configure(ImGuiIO& io) {
    io.IniFilename = nullptr;
    io.LogFilename = nullptr;
    io.BackendFlags = ImGuiBackendFlags_RendererHasTextures | ImGuiBackendFlags_RendererHasVtxOffset |
                      ImGuiBackendFlags_HasMouseCursors;
    io.ConfigWindowsMoveFromTitleBarOnly = true;
    io.ConfigDragClickToInputText = true;
    io.ConfigDebugHighlightIdConflicts = false;
    // The toolkit's window switcher would list our windows by their inner names.
    GImGui->ConfigNavWindowingKeyNext = GImGui->ConfigNavWindowingKeyPrev = ImGuiKey_None;
}

void connect(ImGuiPlatformIO& platform_io) {
    platform_io.Renderer_TextureMaxWidth = platform_io.Renderer_TextureMaxHeight = max_texture_side;
    platform_io.Platform_SetImeDataFn = nullptr;
    platform_io.Platform_SetClipboardTextFn = [](ImGuiContext*, const char* text) {
        platform::set_clipboard_text(text);
    };
    platform_io.Platform_GetClipboardTextFn = [](ImGuiContext*) {
        return (current().pasted = platform::clipboard_text()).c_str();
    };
}

/// From version 1.93 on, the toolkit lets nobody choose this width.
template <class Shared> void smooth_edges_over(f32 width, Shared& data) {
    if constexpr (requires { data.InitialFringeScale; }) data.InitialFringeScale = width;
}

void begin_frame(Context& context, Canvas canvas, Instant now, bool keys_navigate) {
    context.canvas = canvas;
    context.elements.clear();

    ImGuiIO& io = ImGui::GetIO();
    io.DisplaySize = ImVec2(canvas.size.width, canvas.size.height) / canvas.scale;
    io.DisplayFramebufferScale = {canvas.scale, canvas.scale};
    const std::chrono::duration<f32> passed = now - std::exchange(context.last_frame, now).value_or(now);
    // The toolkit divides by this.
    io.DeltaTime = std::max(passed.count(), 1e-4f);
    io.ConfigFlags = keys_navigate ? ImGuiConfigFlags_NavEnableKeyboard : ImGuiConfigFlags_None;
    ImGui::NewFrame();
    // While the keyboard moves a slider, no other control feels the mouse.
    if (ImGui::IsMouseClicked(ImGuiMouseButton_Left) && !is_typing()) ImGui::ClearActiveID();

    // Edges are smoothed over one pixel, and letters are made for the pixels that they will cover.
    smooth_edges_over(1 / canvas.scale, GImGui->DrawListSharedData);
    for (ImFont* font : context.fonts) font->CurrentRasterizerDensity = canvas.scale;
}

/// Nothing in a dimmed window feels the mouse. Unless a window has to stay on top, a click brings the dimmed
/// one to the front, which the toolkit does at the frame's end. The screen behind all windows can't come
/// there: a click on it closes those that have a cross.
void draw_shielded(Context& context, const std::function<void()>& draw) {
    ImGuiWindow* const under_mouse = GImGui->HoveredWindow;
    const bool is_covered = under_mouse && context.is_covered(*under_mouse);
    if (is_covered) GImGui->HoveredWindow = nullptr;
    context.on_top.reset();
    context.enter_clicks = false;
    draw();
    context.screen_clicked = false;
    if (!is_covered || context.on_top) return;
    const bool stays_behind = (under_mouse->RootWindow->Flags & ImGuiWindowFlags_NoBringToFrontOnFocus) != 0;
    if (!stays_behind) GImGui->HoveredWindow = under_mouse;

    // A click that closes a list does no more, nor does the second one of a double click, whose first may
    // have opened the window.
    constexpr f32 double_click = 0.5f;
    context.screen_clicked = stays_behind && ImGui::IsMouseClicked(ImGuiMouseButton_Left) &&
                             GImGui->OpenPopupStack.empty() && GImGui->LastActiveIdTimer > double_click;
}

platform::CursorShape shape_of(ImGuiMouseCursor cursor) {
    using enum platform::CursorShape;
    switch (cursor) {
    case ImGuiMouseCursor_TextInput: return text;
    case ImGuiMouseCursor_ResizeEW: return resize_sideways;
    case ImGuiMouseCursor_ResizeNS: return resize_upright;
    case ImGuiMouseCursor_ResizeNESW: return resize_rising;
    case ImGuiMouseCursor_ResizeNWSE: return resize_falling;
    default: return arrow;
    }
}

} // namespace

Gui::Gui() : context(std::make_unique<Context>()) {
    enter();
    ImGui::GetIO().UserData = context.get();
    configure(ImGui::GetIO());
    connect(ImGui::GetPlatformIO());
    apply_theme(ImGui::GetStyle());
    context->fonts = load_fonts(*ImGui::GetIO().Fonts);
}

Gui::Gui(Gui&&) noexcept = default;
Gui::~Gui() = default;

Context& Gui::enter() const {
    ImGui::SetCurrentContext(context->toolkit.get());
    return *context;
}

void Gui::offer(const platform::WindowEvent& event) {
    queue_event(enter(), event);
}

bool Gui::wants_keyboard() const {
    enter();
    return is_typing();
}

bool Gui::wants_enter() const {
    return context->enter_clicks;
}

void Gui::miss_enter() {
    context->key_pressed = true;
}

bool Gui::wants_pointer() const {
    // The toolkit's own answer is a frame old, and a finger moves and presses at once.
    ImGuiWindow* under_cursor = nullptr;
    ImGui::FindHoveredWindowEx(enter().cursor, true, &under_cursor, nullptr);
    return under_cursor || !GImGui->OpenPopupStack.empty();
}

void Gui::release_focus() {
    enter();
    ImGui::ClearActiveID();
    ImGui::SetNavCursorVisible(false);
}

bool Gui::escape() {
    Context& state = enter();
    // The toolkit hears the key too, and closes its lists by itself.
    if (!GImGui->OpenPopupStack.empty()) return true;
    for (const ImGuiWindow* window : GImGui->Windows)
        if (std::ranges::count(state.closable, window->ID) != 0) state.closing = window->ID;
    return state.closing.has_value();
}

display::OverlayFrame Gui::run_frame(Canvas canvas, Instant now, bool keys_navigate,
                                     const std::function<void()>& draw) {
    begin_frame(enter(), canvas, now, keys_navigate);
    context->closable.clear();
    draw_shielded(*context, draw);
    context->closing.reset();
    context->key_pressed = false;
    ImGui::Render();

    display::OverlayFrame overlay = context->textures.take_changes();
    overlay.meshes = meshes_of(*ImGui::GetDrawData(), canvas);
    return overlay;
}

void Gui::update_window(platform::Window& window) const {
    const f32 scale = enter().canvas.scale;
    window.set_cursor(shape_of(ImGui::GetMouseCursor()));

    const ImGuiPlatformImeData& caret = GImGui->PlatformImeData;
    if (wants_keyboard())
        window.start_typing(
            {caret.InputPos.x * scale, caret.InputPos.y * scale, caret.InputLineHeight * scale});
    else
        window.stop_typing();
}

void Gui::start_listing() {
    context->listing = true;
}

const std::vector<Element>& Gui::elements() const {
    return context->elements;
}

} // namespace frontend::gui
