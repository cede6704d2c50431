/*
 * Keeps the library's background in step with the setting. When the wanted path differs from the
 * stored one, the old texture and decode are dropped and a new decode starts. Later calls poll for
 * its result, which becomes either the texture or the message.
 */
#include "frontend/ui/windows/library_picture.h"

#include "base/text.h"
#include "frontend/gui/images.h"

namespace frontend {

namespace {

base::Result<base::Image> decode_picture_worker(const std::filesystem::path& path) {
    constexpr u32 max_side = 2560;
    // A panorama may be far wider than a camera's picture.
    auto image = base::read_image(path, {.max_side = 65'535, .max_pixels = 256'000'000});
    if (!image) return base::fail("could not open {}, {}", base::path_to_text(path), image.error());
    return shrink_to_fit(std::move(*image), max_side);
}

void change_picture(UiState& ui, const std::optional<std::filesystem::path>& path) {
    // Stored before the outcome is known, so a failed file compares equal in the next frame and is
    // not started again.
    ui.background_path = path;
    ui.background_texture.reset();
    ui.background_decode.abandon();
    if (!path) return;
    // The path is copied, because the thread may still run after this call has returned.
    const auto decode = [file = *path](std::stop_token) { return decode_picture_worker(file); };
    if (const auto started = ui.background_decode.start("library picture", decode); !started)
        ui.message = fmt::format("failed to spawn thread, {}", started.error());
}

} // namespace

void keep_library_picture(UiState& ui, const std::optional<std::filesystem::path>& wanted) {
    if (wanted != ui.background_path) change_picture(ui, wanted);
    auto decoded = ui.background_decode.poll();
    if (!decoded) return;
    if (*decoded)
        ui.background_texture = gui::load_texture(std::move(**decoded));
    else
        ui.message = decoded->error().message;
}

} // namespace frontend
