// Lets an observer hear of draws, and of uploads to the vertex unit. It is called on the emulation thread.
#pragma once

#include <string_view>

#include "gpu/registers.h"

namespace gpu {

class RenderObserver {
public:
    virtual ~RenderObserver() = default;

    virtual std::string_view name() const = 0;

    /// Called before a draw is carried out.
    virtual void on_draw(const Registers&, bool indexed) = 0;

    /// Called after the word was offered to the vertex unit, whether or not it had room.
    virtual void on_program_word(u32 word) = 0;
    virtual void on_operand_descriptor(u32 word) = 0;

    virtual void on_frame_end(u64 now_ms) = 0;
};

class NullObserver final : public RenderObserver {
public:
    std::string_view name() const override { return "software"; }
    void on_draw(const Registers&, bool) override { ++draws; }
    void on_program_word(u32) override {}
    void on_operand_descriptor(u32) override {}
    void on_frame_end(u64) override {}

    u64 draws = 0;
};

} // namespace gpu
