// Frames of sound memory whose output is worked out by hand.
#include <doctest/doctest.h>

#include <numeric>
#include <random>

#include "support/sound_memory.h"

using namespace memory;
using namespace core;

namespace {

using Samples = std::vector<i16>;
using Status = SoundMemory::Status;

// Rising values, so that a sample tells its own place in the data.
Samples counting(i16 first, size_t count) {
    Samples samples(count);
    std::iota(samples.begin(), samples.end(), first);
    return samples;
}

// The range has to lie within the frame, which has 160 samples.
Samples left(const std::vector<StereoSample>& frame, size_t from, size_t count) {
    Samples samples;
    for (const StereoSample& sample : std::span(frame).subspan(from, count)) samples.push_back(sample.left);
    return samples;
}

/// Announces the buffer that the voice's record itself describes.
void set_inline_buffer(SoundMemory& sound, u32 address, u32 length, bool looping = false) {
    // Both words are stored with their upper half first, hence the turn by 16 bits: a length of
    // 320, 0x00000140, becomes 0x01400000.
    sound.set<u32>(0, 30, 172, {std::rotl(address, 16), std::rotl(length, 16)});
    // The value 2 marks a loop, and the 1 is the buffer's id, which the voice's status reports
    // later.
    sound.set<u16>(0, 30, 188, {static_cast<u16>(looping ? 2 : 0), 1});
}

/// Starts voice 0 on one buffer and runs the silent frame in which the voice fetches the buffer.
template <class T>
void play(SoundMemory& sound, u16 format, const std::vector<T>& data, u32 length, bool looping = false) {
    sound.start(0, format);
    sound.queue(0, 1, sound.upload(data), length, looping);
    // After this the next frame begins with the first sample of the data.
    REQUIRE(sound.frame() == std::vector<StereoSample>(160));
}

} // namespace

TEST_CASE("PCM of 8 and 16 bits, mono and stereo") {
    const std::vector<u8> bytes = {0x80, 0x7F, 0x01, 0xFF};
    // The same four bytes read in four ways. 8 bits fill the upper byte: 0x80 is -128 * 256 and
    // 0x7F is 127 * 256. 16 bits have the low byte first: 80 7F is 0x7F80, and 01 FF is 0xFF01 or
    // -255. Mono goes to both sides.
    const std::pair<u16, StereoSample> first_samples[] = {
        {SoundMemory::pcm8, {-32768, -32768}},
        {SoundMemory::pcm8 | SoundMemory::stereo, {-32768, 32512}},
        {SoundMemory::pcm16, {0x7F80, 0x7F80}},
        {SoundMemory::pcm16 | SoundMemory::stereo, {0x7F80, -255}},
    };
    for (const auto& [format, expected] : first_samples) {
        SoundMemory sound;
        play(sound, format, bytes, 1);
        const auto frame = sound.frame();
        CHECK(frame[0] == expected);
        // A length of 1 is one sample for each side, not one value, so stereo ends here too.
        CHECK(frame[1] == StereoSample{});
        // The title finds the same frame in its memory, the left sample in the low half of each
        // word.
        CHECK(bus_read32(sound.memory, sound.reports + sound.output_samples) == std::bit_cast<u32>(expected));
    }
}

TEST_CASE("ADPCM predicts from its history, which a loop carries on") {
    SoundMemory sound;
    // Predictor 1 is y1 - y2 / 2.
    bus_write32(sound.memory, sound.settings + 0x4F24 + 4, 2048 | static_cast<u32>(-1024) << 16);
    // Announces the coefficients written above, where 2048 stands for 1.
    sound.set<u8>(0, 2, 0, {});
    // Scale 4: the nibbles 1, 2, -1 add 16, 32, -16.
    play(sound, SoundMemory::adpcm, std::vector<u8>{0x94, 0x12, 0xF0, 0, 0, 0, 0, 0}, 3, true);
    // The header 0x94 has the scale in its low digit and the predictor in the three bits above.
    // The second round goes on from 48 and 24 instead of from silence: 16, then 36, then 12.
    CHECK(left(sound.frame(), 0, 6) == Samples{16, 48, 24, 16 + 24 - 24, 32 + 16 - 12, -16 + 36 - 8});
}

TEST_CASE("rates and interpolation") {
    struct Case {
        f32 rate;
        u8 interpolation;
        Samples expected;
    };
    // At rate 0.5, setting 1 takes the middle between neighbours and drops the fraction (50.5
    // gives 50), while setting 2 repeats the sample before. Setting 0 at 0.75 gives 75 for 75.75,
    // at position 0.75. A rate that is no number plays as rate 1.
    const Case cases[] = {
        {0.5f, 1, {0, 50, 101, 0, -100, -50, 0, 0, 0}}, {0.5f, 2, {0, 0, 101, 101, -100, -100, 0, 0, 0}},
        {0.75f, 0, {0, 75, 0, -75, 0, 0, 0, 0, 0}},     {2, 1, {0, -100, 0, 0, 0, 0, 0, 0, 0}},
        {NAN, 1, {0, 101, -100, 0, 0, 0, 0, 0, 0}},
    };
    for (const auto& [rate, interpolation, expected] : cases) {
        SoundMemory sound;
        sound.set<f32>(0, 18, 52, {rate});
        sound.set<u8>(0, 17, 56, {interpolation});
        play(sound, SoundMemory::pcm16, Samples{0, 101, -100, 0}, 4);
        CHECK(left(sound.frame(), 0, 9) == expected);
    }
}

TEST_CASE("buffers follow each other by id without a gap, and the title is told") {
    SoundMemory sound;
    sound.start(5, SoundMemory::pcm16);
    // Queued from last to first; the ids decide, so 7 plays first. The values run from 1 to 490
    // across the three buffers, and a gap or a repeat would show.
    sound.queue(5, 9, sound.upload(counting(321, 170)), 170);
    sound.queue(5, 8, sound.upload(counting(101, 220)), 220);
    sound.queue(5, 7, sound.upload(counting(1, 100)), 100);
    sound.frame();
    CHECK(sound.status(5) == Status{true, true, 0, 7, 0});

    // The buffer changes in the middle of a frame, then exactly at the end of one, and then no more come.
    CHECK(left(sound.frame(), 0, 160) == counting(1, 160));
    // Buffer 7 ended after 100 samples, so 8 is now the current one. It was not yet playing when
    // the frame began, which is why its position is 0 and not 60.
    CHECK(sound.status(5) == Status{true, true, 0, 8, 0});
    CHECK(left(sound.frame(), 0, 160) == counting(161, 160));
    // The position is the one at which the frame began: 60 samples of buffer 8 were played by
    // then, although all 220 are now.
    CHECK(sound.status(5) == Status{true, false, 60, 8, 0});
    CHECK(left(sound.frame(), 0, 160) == counting(321, 160));
    CHECK(left(sound.frame(), 8, 4) == Samples{489, 490, 0, 0});
    // Still playing, because the last ten samples fell into this frame. The next status says that
    // the voice has stopped, and names 9 as the last buffer.
    CHECK(sound.status(5) == Status{true, false, 160, 9, 0});
    sound.frame();
    CHECK(sound.status(5) == Status{false, true, 0, 0, 9});
}

TEST_CASE("a looping inline buffer starts at its position once, and shuts out later ones until the queue is "
          "reset") {
    SoundMemory sound;
    sound.start(0, SoundMemory::pcm16);
    set_inline_buffer(sound, sound.upload(Samples{1, 2, 3}), 3, true);
    // The position is 2, again with its halves swapped.
    sound.set<u32>(0, 21, 164, {2 << 16});
    sound.queue(0, 2, sound.upload(Samples{99}), 1);
    sound.frame();
    CHECK(sound.status(0) == Status{true, false, 2, 1, 0});
    // Begins at the third sample, and the later rounds at the first. The waiting 99 is not heard.
    CHECK(left(sound.frame(), 0, 5) == Samples{3, 1, 2, 3, 1});
    // 160 samples from position 2 on end at 162, a multiple of 3, so this frame begins with 1.
    CHECK(left(sound.frame(), 0, 4) == Samples{1, 2, 3, 1});

    sound.set<u8>(0, 4, 0, {});
    sound.queue(0, 3, sound.upload(Samples{77}), 1);
    // The reset throws the 99 away and ends the loop, but its current round is played out: 2 and
    // 3, then the new buffer.
    CHECK(left(sound.frame(), 0, 4) == Samples{2, 3, 77, 0});
}

TEST_CASE("a new gain glides in over exactly one frame") {
    SoundMemory sound;
    play(sound, SoundMemory::pcm16, Samples{1590}, 1, true);
    // The left side gets the sum of the first and third gain, the right side that of the second
    // and fourth. With equal input that is 0 and 3 times 1590.
    sound.set<f32>(0, 25, 4, {0, 1, 0, 2});
    const auto gliding = sound.frame();
    CHECK(gliding[0] == StereoSample{1590, 1590});
    // The glide has 159 steps from the first sample to the last. Step 53 is a third of the way, so
    // 1590 has come down to 1060.
    CHECK(std::abs(gliding[53].left - 1060) <= 1);
    CHECK(gliding[159] == StereoSample{0, 3 * 1590});
    CHECK(sound.frame()[0] == gliding[159]);
}

TEST_CASE("the two filters, one after the other") {
    SoundMemory sound;
    sound.set<u16>(0, 22, 58, {3});
    sound.set<i16>(0, 23, 60, {0x4000, 0x4000});          // y = (x + y1) / 2
    sound.set<i16>(0, 24, 64, {0, 0, 0x2000, 0, 0x4000}); // y = x + x2 / 2
    play(sound, SoundMemory::pcm16, Samples{1600, 0, 0, 0}, 4);
    // The first filter gives 800, 400, 200, 100, and the second adds half of what came two samples
    // earlier: 400 to the third, 200 to the fourth. The last 0 shows that the filters do not ring
    // on after the data ends.
    CHECK(left(sound.frame(), 0, 5) == Samples{800, 400, 200 + 400, 100 + 200, 0});
}

TEST_CASE("a short loop keeps its pitch") {
    SoundMemory sound;
    sound.set<f32>(0, 18, 52, {2.5f});
    sound.set<u8>(0, 17, 56, {2});
    play(sound, SoundMemory::pcm16, counting(0, 8), 8, true);
    // The positions are 0, 2.5, 5, 7.5, 10 and so on. The loop takes off 8 at a time and keeps the
    // fraction: 17.5 becomes 1.5, which is sample 1.
    CHECK(left(sound.frame(), 0, 9) == Samples{0, 2, 5, 7, 2, 4, 7, 1, 4});
}

TEST_CASE(
    "ADPCM goes on through its frames from a given history, and hears bytes that the title streams in") {
    SoundMemory sound;
    // Predictor 0 repeats the sample before. Each nibble is added to that, and counts double in the second
    // ADPCM frame.
    bus_write32(sound.memory, sound.settings + 0x4F24, 2048);
    sound.set<u8>(0, 2, 0, {});
    const u32 address = sound.upload(std::vector<u8>{0, 0x10, 0, 0, 0, 0, 0, 0, 1, 0x30, 0, 0, 0, 0, 0, 0});
    sound.start(0, SoundMemory::adpcm);
    sound.queue(0, 1, address, 16, true);
    // Gives 100 as the sample before the first one; the byte set next belongs to this
    // announcement.
    sound.set<i16>(0, 19, 76 + 10, {100, 0});
    sound.set<u8>(0, 19, 76 + 14, {1});
    sound.frame();
    // The first nibble makes 101, and the zeros after it hold that through sample 13. The second
    // ADPCM frame adds 3 doubled, 107. Sample 16 is the loop's first again, and it starts from the
    // given 100, not from 107.
    CHECK(left(sound.frame(), 13, 4) == Samples{101, 107, 107, 101});

    *sound.memory.physical.host_pointer(address + 1, 1) = 0x20;
    // The frame before played exactly ten rounds of 16, so this one begins at the changed byte:
    // 100 + 2, then 6 more.
    CHECK(left(sound.frame(), 13, 4) == Samples{102, 108, 108, 102});
}

TEST_CASE("buffers of any size sound like one piece, in every format and at every rate") {
    std::mt19937 random(1);
    std::vector<u8> bytes(1 << 16);
    // Without std::ref a copy would be used up here, and the lengths drawn later would repeat the
    // same numbers.
    std::ranges::generate(bytes, std::ref(random));
    struct Format {
        u16 word;
        /// The smallest piece that ends where another buffer can begin.
        u32 samples, size;
    };
    const Format formats[] = {{SoundMemory::pcm8, 4, 4},
                              {SoundMemory::pcm16, 2, 4},
                              {SoundMemory::pcm16 | SoundMemory::stereo, 1, 4},
                              {SoundMemory::adpcm, 14, 8}};
    for (const Format& format : formats) {
        for (const f32 rate : {0.674f, 1.0f, 1.3475f, 3.7f}) {
            // Cuts 6000 pieces into buffers of random lengths and returns 60 frames of sound. With
            // UINT32_MAX the first length is almost certain to cover everything, which gives the
            // one buffer to compare with.
            const auto play_in_parts = [&](u32 longest) {
                SoundMemory sound;
                sound.upload(bytes);
                bus_write32(sound.memory, sound.settings + 0x4F24, 0xFC000F00); // 1.875 y1 - 0.5 y2
                sound.set<u8>(0, 2, 0, {});
                sound.set<f32>(0, 18, 52, {rate});
                sound.start(0, format.word);
                // The voice is off while its buffers are queued, one for each frame, so that it
                // takes them in without playing them.
                sound.set<u8>(0, 16, 160, {0});
                // Ids go round: 1 follows 65535.
                constexpr u32 end = 6000;
                u16 id = 65500;
                for (u32 next = 0; next < end; sound.frame()) {
                    const u32 count = std::min<u32>(1 + random() % longest, end - next);
                    sound.queue(0, id, fcram_base + next * format.size, count * format.samples);
                    next += count;
                    // Zero is left out, as the status uses it for no buffer.
                    if (++id == 0) id = 1;
                }
                sound.set<u8>(0, 16, 160, {1});
                std::vector<StereoSample> heard;
                for (int frame = 0; frame < 60; ++frame)
                    std::ranges::copy(sound.frame(), std::back_inserter(heard));
                return heard;
            };
            // Must match to the last sample, so the ADPCM history, the fraction of the position
            // and the neighbours used for interpolation all have to carry over from one buffer to
            // the next.
            CHECK(play_in_parts(50) == play_in_parts(UINT32_MAX));
        }
    }
}

TEST_CASE("a loop sounds as the title refills it while it plays") {
    // Each half of the loop plays for 7 frames and holds one value, which in ADPCM is each sample's nibble.
    constexpr u32 half = 7 * 160;
    for (const u16 format : {SoundMemory::pcm8, SoundMemory::adpcm}) {
        const bool adpcm = format == SoundMemory::adpcm;
        const auto filled = [&](u8 value) {
            // In ADPCM 1120 samples take 80 blocks of 8 bytes. Their first byte is the header, and
            // 0 there, with coefficients of zero, makes a sample equal to its nibble. The values
            // go up to 7, the largest that a signed nibble holds.
            std::vector<u8> bytes(adpcm ? half / 14 * 8 : half, adpcm ? value * 0x11 : value);
            for (size_t i = 0; adpcm && i < bytes.size(); i += 8) bytes[i] = 0;
            return bytes;
        };
        SoundMemory sound;
        const u32 halves[] = {sound.upload(filled(1)), sound.upload(filled(2))};
        sound.start(0, format);
        // One buffer spans both halves, so the two uploads must lie next to each other.
        sound.queue(0, 1, halves[0], 2 * half, true);
        sound.frame();
        for (u8 number = 1; number < 6; ++number) {
            for (int frame = 0; frame < 7; ++frame)
                CHECK(left(sound.frame(), 0, 160) == Samples(160, adpcm ? number : number * 256));
            // Refills the half that has just been played, while the other one sounds: after 1 the
            // first half gets 3, after 2 the second gets 4.
            write_physical(sound.memory, halves[(number + 1) % 2], filled(number + 2));
        }
    }
}

TEST_CASE("a new length is heard whether the buffer waits, plays or loops") {
    const auto count_heard = [](SoundMemory& sound) {
        size_t count = 0;
        for (int frame = 0; frame < 10; ++frame)
            count +=
                std::ranges::count_if(sound.frame(), [](StereoSample sample) { return sample.left != 0; });
        return count;
    };
    // Changes the length of the inline buffer to 960 and nothing else, with the halves swapped as
    // in set_inline_buffer.
    const auto grow = [](SoundMemory& sound) { sound.set<u32>(0, 3, 176, {960 << 16}); };

    SoundMemory waiting;
    // Sets the format without starting the voice, so the buffer is known but waits. The new length
    // arrives before the start.
    waiting.set<u16>(0, 0, 180, {SoundMemory::pcm16});
    set_inline_buffer(waiting, waiting.upload(Samples(960, 7)), 320);
    waiting.frame();
    grow(waiting);
    waiting.frame();
    waiting.start(0, SoundMemory::pcm16);
    CHECK(count_heard(waiting) == 960);

    SoundMemory playing;
    playing.start(0, SoundMemory::adpcm);
    // 69 blocks for 966 samples, enough for the new length. Each sample is 1 * 2, so none of them
    // counts as silence.
    set_inline_buffer(playing, playing.upload(std::vector<u8>(960 / 14 * 8 + 8, 0x11)), 320);
    playing.frame();
    playing.frame();
    grow(playing);
    // The second frame above has already played 160 of them.
    CHECK(count_heard(playing) == 960 - 160);

    SoundMemory looping;
    looping.start(0, SoundMemory::pcm16);
    set_inline_buffer(looping, looping.upload(counting(1, 960)), 320, true);
    looping.frame();
    grow(looping);
    // Six frames to a round: the loop now turns after 960 samples, and does so again in the second
    // round.
    for (int round = 0; round < 2; ++round)
        for (i16 frame = 0; frame < 6; ++frame) CHECK(looping.frame()[0].left == 1 + 160 * frame);
}

TEST_CASE("a queue reset with a new buffer ends what plays") {
    SoundMemory sound;
    play(sound, SoundMemory::pcm16, Samples(1600, 1000), 1600);
    sound.frame();
    sound.set<u8>(0, 4, 0, {});
    set_inline_buffer(sound, sound.upload(Samples(160, 2000)), 160);
    sound.frame();
    // 1440 samples of the old buffer were left. The frame between is not checked, but this one
    // belongs to the new buffer entirely.
    CHECK(sound.frame() == std::vector<StereoSample>(160, {2000, 2000}));
}

TEST_CASE("only its switch turns a filter on, and its coefficients outlast being off") {
    SoundMemory sound;
    play(sound, SoundMemory::pcm16, Samples{10000}, 1, true);
    Samples heard;
    const auto hear = [&] { heard.push_back(sound.frame()[0].left); };
    // The first filter passes a quarter and the second a half, for which the same number is used,
    // because 0x4000 is a half in one and 1 in the other.
    sound.set<i16>(0, 23, 60, {0x2000, 0});
    sound.set<i16>(0, 24, 64, {0, 0, 0, 0, 0x2000});
    hear();
    for (const u16 switches : {1, 0, 2, 3}) {
        sound.set<u16>(0, 22, 58, {switches});
        hear();
    }
    // Unfiltered while the coefficients are set but the switches are not, then a quarter,
    // everything, a half, and both together an eighth.
    CHECK(heard == Samples{10000, 2500, 10000, 5000, 1250});
}

TEST_CASE("what a title changes in a playing voice is heard in the next frame") {
    const std::pair<void (*)(SoundMemory&), Samples> rows[] = {
        {[](SoundMemory&) {}, {500, 500, 500}},
        {[](SoundMemory& sound) { sound.set<u8>(0, 29, 0, {}); }, {0, 0, 0}},    // reset
        {[](SoundMemory& sound) { sound.set<u8>(0, 16, 160, {0}); }, {0, 0, 0}}, // off
        // This length belongs to the record's own buffer, which does not play.
        {[](SoundMemory& sound) {
             // Sets a length of 162. If it reached the playing buffer, which has played 160
             // samples, the third one checked here would be silent.
             sound.set<u16>(0, 3, 176, {0, 162});
         },
         {500, 500, 500}},
        {[](SoundMemory& sound) { sound.set<u16>(0, 22, 58, {0}); }, {1000, 1000, 1000}}, // no filter
        // A biquad that feeds back: y = x + y1 / 2 + y2 / 4.
        {[](SoundMemory& sound) {
             sound.set<u16>(0, 22, 58, {3});
             // With an input of 500 from the first filter: 500, then 500 + 250, then 500 + 375 +
             // 125.
             sound.set<i16>(0, 24, 64, {0x1000, 0x2000, 0, 0, 0x4000});
         },
         {500, 750, 1000}},
    };
    for (const auto& [change, expected] : rows) {
        SoundMemory sound;
        sound.set<u16>(0, 22, 58, {1});
        sound.set<i16>(0, 23, 60, {0x4000, 0}); // y = x / 2
        play(sound, SoundMemory::pcm16, Samples(480, 1000), 480);
        // The voice has to be sounding before the change, or this would only test how it starts.
        sound.frame();
        change(sound);
        sound.set<u16>(0, 28, 162, {77});
        CHECK(left(sound.frame(), 0, 3) == expected);
        // The title's number comes back in the report, also from a voice that was reset or
        // switched off.
        CHECK(bus_read16(sound.memory, sound.reports + 0x0D00 + 2) == 77);
    }
}

TEST_CASE("an auxiliary bus goes through the title while it is on; buses saturate one by one") {
    SoundMemory sound;
    sound.set<f32>(0, 27, 36, {0.5f, 0, 0, 0});
    sound.set_mixer(25, 12, 1.0f);
    play(sound, SoundMemory::pcm16, Samples{30000}, 1, true);
    // The second bus gets half of the left side, so 30000 + 15000 is cut to 32767, while the right
    // side stays as it was.
    CHECK(sound.frame()[0] == StereoSample{32767, 30000});

    sound.set_mixer<u16>(9, 42, 1);
    // Each of the four channels takes 640 bytes, so this is the first sample of the last one,
    // which is heard on the right.
    bus_write32(sound.memory, sound.settings + sound.aux_samples + 2560 + 3 * 640, -100000);
    // The bus is cut to -32768 before it is added. The left side has lost its 15000, because the
    // bus now carries what the title sends back, and that is zero there.
    CHECK(sound.frame()[0] == StereoSample{30000, 30000 - 32768});
    // What the voice put into the bus is handed to the title here instead.
    CHECK(bus_read32(sound.memory, sound.reports + sound.aux_samples + 2560) == 15000);

    sound.set_mixer<u16>(26, 22, 0);
    sound.set_mixer(25, 12, 0.25f);
    // The volume works before the cut: -100000 / 4 is -25000, which fits. The output is now mono,
    // the mean of 30000 and 5000.
    CHECK(sound.frame()[0] == StereoSample{30000 - 12500, 30000 - 12500});
}

TEST_CASE("the newer region is read, also where the counters wrap") {
    SoundMemory sound;
    // 0 counts as newer than 0xFFFF, but 0xFFFF as newer than 0xFFFE. When both are equal, region
    // 1 is taken.
    const std::array<u16, 3> cases[] = {{0xFFFF, 0, 1},      {0, 0xFFFF, 0}, {0xFFFF, 0xFFFE, 0},
                                        {0xFFFE, 0xFFFF, 1}, {5, 5, 1},      {6, 5, 0}};
    for (const auto& [first, second, region] : cases) {
        bus_write16(sound.memory, 0x1FF57FFE, first);
        bus_write16(sound.memory, 0x1FF77FFE, second);
        CHECK(pick_dsp_region(sound.memory).number == region);
    }
}

TEST_CASE("nothing hangs or grows without end") {
    SoundMemory sound;
    // An empty loop, reached in the middle of a frame; samples that leave memory; a voice that never plays.
    play(sound, SoundMemory::pcm16, Samples{5}, 1);
    // Announces a looping buffer without a length, which follows the single sample.
    sound.set<u16>(0, 30, 188, {2, 2});
    write_physical(sound.memory, vram_base + vram_size - 4, std::array<u8, 4>{1, 0, 2, 0});
    sound.start(1, SoundMemory::pcm16);
    // Only two samples lie before the end of the memory. The rest of this huge length has to sound
    // as silence.
    sound.queue(1, 1, vram_base + vram_size - 4, 0xFFFFFFFF);
    CHECK(left(sound.frame(), 0, 2) == Samples{5, 0});
    CHECK(left(sound.frame(), 0, 3) == Samples{1, 2, 0});

    for (u32 i = 0; i < 1100; ++i) {
        for (u16 id = 0; id < 4; ++id) sound.queue(2, id, fcram_base, 1);
        // Runs the frame without fetching its sound: 1100 frames make 176,000 samples and 4400
        // buffers, and both stores must stop at their limits.
        dsp_frame_tick(sound.dsp, sound.memory);
    }
    CHECK(sound.dsp.voices[2].queue.size() == 4096);
    CHECK(sound.dsp.host_samples.size() == 32768);
}
