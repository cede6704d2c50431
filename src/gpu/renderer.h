// The one door to a hardware renderer, which keeps copies of guest buffers (surfaces) on the computer's GPU.
// Only code behind this door works with surfaces. Used on the emulation thread. A failure is never the end of
// an operation: the caller logs it and goes on in software.
#pragma once

#include <optional>

#include "base/result.h"
#include "gpu/memory_view.h"
#include "gpu/registers.h"
#include "gpu/screen_image.h"

namespace gpu {

struct DisplayTransfer;
struct HardwareDrawInput;
struct TextureCopy;
enum class SurfaceBinding : u8;

/// Which picture a draw goes into while frames are interpolated.
enum class PictureMode : u8 { normal, before_inbetween, inbetween };

class Renderer {
public:
    virtual ~Renderer() = default;

    /// Whether the renderer runs vertex programs itself, or wants vertices that are shaded already.
    virtual bool shades_on_gpu() const = 0;

    /// Host pixels for each of the console's, along either axis.
    virtual u32 scale() const = 0;

    /// Whether the presenter takes the renderer's images as they are (`screen`), or needs their pixels
    /// (`show_screen`).
    virtual bool shown_from_gpu() const = 0;

    /// Called when one of the console's frames is over.
    virtual void end_frame() = 0;

    /// Whether the GPU has failed for good, so that the renderer should be dropped.
    virtual bool lost() const = 0;

    /// Where the draws that follow go.
    virtual PictureMode picture_mode() const = 0;
    virtual void set_picture_mode(PictureMode) = 0;

    /// Whether surfaces keep a second picture, for the moment between two frames. `forget_surface_marks`
    /// switches that, and drops all second pictures when it is given false.
    virtual bool inbetween_frame() const = 0;
    virtual void forget_surface_marks(bool in_between) = 0;

    /// Called when guest memory was replaced as a whole: nothing that was drawn or read before counts any
    /// longer.
    virtual void forget_guest_memory() = 0;

    /// Says for each texture unit whether a surface holds its texture; where none does, guest memory is
    /// brought up to date.
    virtual std::array<SurfaceBinding, 3> bind_textures(GpuMemoryView&, const Registers&) = 0;

    /// If this fails, nothing was drawn.
    virtual base::Result<void> draw(GpuMemoryView&, const HardwareDrawInput&) = 0;

    /// Writes pixels that are newer on the GPU back to guest memory, from the surfaces that overlap the range
    /// or from all. Call it before guest memory is read and before it is written: the renderer learns of a
    /// write from the pages that it watches.
    virtual base::Result<void> write_back(GpuMemoryView&, GuestRange) = 0;
    virtual base::Result<void> write_back_all(GpuMemoryView&) = 0;

    /// Tells that every byte of the range is about to be replaced, so the surfaces inside it need no
    /// write-back.
    virtual void before_overwrite(GuestRange) = 0;

    /// Settles the surfaces that a fill cuts into, before guest memory changes.
    virtual base::Result<void> before_fill(GpuMemoryView&, GuestRange, u32 value_width) = 0;

    /// Brings the surfaces in the range up to date with a fill; `filled` is what guest memory holds now.
    virtual base::Result<void> fill(GuestRange, std::span<const u8> filled) = 0;

    /// False when no surface holds the input, or input and output overlap.
    virtual base::Result<bool> transfer(GpuMemoryView&, const DisplayTransfer&) = 0;

    /// False unless the copy takes whole tiles out of a surface that has their newest picture.
    virtual base::Result<bool> copy(GpuMemoryView&, const TextureCopy&) = 0;

    virtual std::optional<ScreenLocation> find_screen_surface(const FramebufferBytes&) = 0;

    /// The picture as an image for the presenter, after submitting the work that draws it.
    virtual base::Result<std::optional<RendererImage>> screen(const ScreenLocation&, bool inbetween) = 0;

    /// The picture's pixels, `scale()` times as large, or null. `show_screen` takes the copy that was made
    /// along with the picture; `read_back_screen` makes one if there is none.
    virtual CpuPicture show_screen(const ScreenLocation&) = 0;
    virtual CpuPicture read_back_screen(const ScreenLocation&, bool inbetween) = 0;
};

} // namespace gpu
