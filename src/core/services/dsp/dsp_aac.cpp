#include "core/services/dsp/dsp_aac.h"

#include "base/bytes.h"
#include "base/log/log.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp_aac"};

constexpr u16 aac_codec = 1, decode_command = 1;
constexpr u32 refused = 1;

struct Message {
    u16 codec, command;
    u32 result;
    /// To decode: the data's address and size, and where the two channels go. Decoded: the code of the sample
    /// rate, the channels, the size again, two zeros, and the samples of each channel.
    std::array<u32, 6> words;
};

} // namespace

std::array<u8, 32> decode_aac_frame(std::span<const u8> request) {
    std::array<u8, 32> bytes{};
    std::copy_n(request.begin(), std::min(request.size(), bytes.size()), bytes.begin());
    auto message = std::bit_cast<Message>(bytes);

    message.result = 0;
    if (message.codec != aac_codec) {
        logger.warn("dsp: the binary pipe got codec {}, not AAC decoding", message.codec);
        message.result = refused;
    } else if (message.command == decode_command) {
        constexpr u32 rate_48000 = 0, channels = 2, samples = 1024;
        message.words = {rate_48000, channels, message.words[1], 0, 0, samples};
    }
    return std::bit_cast<std::array<u8, 32>>(message);
}

} // namespace core
