// Turns the raw frames of one AAC stream of low complexity into samples. Nothing else uses libavcodec.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/result.h"

namespace core {

/// The sample rate and the channels, by the numbers that a frame's header has for them.
struct AacFormat {
    u32 rate_index = 0, layout = 0;

    bool operator==(const AacFormat&) const = default;
};

struct DecodedSound {
    /// The most channels that any frame had; only the first two are kept.
    u32 channel_count = 0;
    std::vector<i16> left, right;
};

class AacDecoder {
public:
    static base::Result<AacDecoder> create(AacFormat format);

    AacDecoder(AacDecoder&&) noexcept;
    AacDecoder& operator=(AacDecoder&&) noexcept;
    ~AacDecoder();

    AacFormat format() const;

    /// Appends 1024 samples to each of the frame's channels, for the stream's first frame too.
    base::Result<void> decode(std::span<const u8> frame, DecodedSound& sound);

private:
    struct Codec;
    explicit AacDecoder(std::unique_ptr<Codec> opened);

    std::unique_ptr<Codec> codec;
};

} // namespace core
