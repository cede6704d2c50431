#include "core/services/dsp/aac_decoder.h"

#include <algorithm>
#include <array>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "base/sat.h"

namespace core {

namespace {

base::Result<void> checked(int status) {
    if (status >= 0) return {};
    std::array<char, AV_ERROR_MAX_STRING_SIZE> text{};
    av_strerror(status, text.data(), text.size());
    return base::Error{text.data()};
}

/// The stream's AudioSpecificConfig. Its last three bytes say that there is no spectral band replication:
/// without them a stream that carries some would come out with twice the samples.
std::array<u8, 5> configuration_of(AacFormat format) {
    constexpr u32 low_complexity = 2;
    const u32 word = low_complexity << 11 | format.rate_index << 7 | format.layout << 3;
    return {static_cast<u8>(word >> 8), static_cast<u8>(word), 0x56, 0xE5, 0x00};
}

void append_channel(const AVFrame& frame, int channel, std::vector<i16>& samples) {
    if (channel >= frame.ch_layout.nb_channels) return;
    for (const f32 level : std::span(reinterpret_cast<const f32*>(frame.data[channel]), frame.nb_samples))
        samples.push_back(base::sat<i16>(level * 32768));
}

} // namespace

struct AacDecoder::Codec {
    ~Codec() {
        av_frame_free(&frame);
        av_packet_free(&packet);
        avcodec_free_context(&context);
    }

    AacFormat format;
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_AAC));
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
};

base::Result<AacDecoder> AacDecoder::create(AacFormat format) {
    // The library would write to standard error; its reasons reach our log through the results.
    av_log_set_level(AV_LOG_QUIET);
    auto codec = std::make_unique<Codec>();
    codec->format = format;
    if (!codec->context || !codec->packet || !codec->frame) return checked(AVERROR(ENOMEM)).error();

    AVCodecContext& context = *codec->context;
    const auto configuration = configuration_of(format);
    context.extradata = static_cast<u8*>(av_mallocz(configuration.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context.extradata) return checked(AVERROR(ENOMEM)).error();
    std::ranges::copy(configuration, context.extradata);
    context.extradata_size = configuration.size();
    // Otherwise the library would drop the samples that it takes for an encoder's delay.
    context.flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
    TRY(checked(avcodec_open2(&context, nullptr, nullptr)));
    return AacDecoder(std::move(codec));
}

AacDecoder::AacDecoder(std::unique_ptr<Codec> opened) : codec(std::move(opened)) {}
AacDecoder::AacDecoder(AacDecoder&&) noexcept = default;
AacDecoder& AacDecoder::operator=(AacDecoder&&) noexcept = default;
AacDecoder::~AacDecoder() = default;

AacFormat AacDecoder::format() const {
    return codec->format;
}

base::Result<void> AacDecoder::decode(std::span<const u8> frame, DecodedSound& sound) {
    // The library reads a little past a packet's end; one that it makes itself has zeros there.
    av_packet_unref(codec->packet);
    TRY(checked(av_new_packet(codec->packet, static_cast<int>(frame.size()))));
    std::ranges::copy(frame, codec->packet->data);
    TRY(checked(avcodec_send_packet(codec->context, codec->packet)));

    const int status = avcodec_receive_frame(codec->context, codec->frame);
    if (status >= 0) {
        sound.channel_count = std::max<u32>(sound.channel_count, codec->frame->ch_layout.nb_channels);
        append_channel(*codec->frame, 0, sound.left);
        append_channel(*codec->frame, 1, sound.right);
    }
    // If bytes follow the frame's end, the library takes them for further frames. It accepts no new packet
    // until these are read.
    while (avcodec_receive_frame(codec->context, codec->frame) >= 0) {
    }
    return checked(status);
}

} // namespace core
