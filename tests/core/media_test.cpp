// The cameras, the microphone, the colour converter and the AAC pipe as a title meets them: their replies,
// their timing, and what they do with numbers that make no sense. The pictures and the sound are in
// tests/program.
#include <doctest/doctest.h>

#include <numeric>

#include "gpu/formats/tiling.h"
#include "support/bare_console.h"
#include "support/fake_renderer.h"
#include "support/fake_room.h"
#include "support/log_capture.h"

using namespace core;

namespace {

using Words = std::vector<u32>;
using Bytes = std::vector<u8>;

constexpr u32 buffer = BareConsole::scratch;
constexpr u64 fifteenth_of_a_second = 17874123;

/// This camera and the microphone below write down how they are switched: "+" and "-".
struct FakeCamera : CameraSource {
    void set_active(bool active) override { switches += active ? '+' : '-'; }
    std::shared_ptr<const CameraFrame> latest_frame() override { return frame; }

    std::shared_ptr<const CameraFrame> frame;
    std::string switches;
};

struct FakeMicrophone : MicrophoneSource {
    void set_active(bool active) override { switches += active ? '+' : '-'; }
    void read(f64, std::span<f32> samples) override {
        // The sound starts again when it runs out, so it must hold at least one sample. `heard`
        // keeps counting between requests, and later blocks thereby show how many samples were
        // read before them.
        for (f32& sample : samples) sample = sound[heard++ % sound.size()];
    }

    std::vector<f32> sound{0};
    size_t heard = 0;
    std::string switches;
};

struct MediaConsole : BareConsole {
    MediaConsole() {
        system.sources.camera.reset(&camera);
        system.sources.microphone.reset(&microphone);
    }

    void pass(u64 cycles) {
        // The clock moves in one step and both services then run once. A long pass is one late
        // tick and not many punctual ones, so a case that needs a tick for each frame calls this
        // in a loop.
        cpu.cycles += cycles;
        cam_capture_tick(system);
        mic_sample_tick(system);
    }

    bool take_signal(Handle event) { return std::exchange(kernel.resolve<Event>(event)->signaled, false); }

    void start_camera() {
        request("cam:u", {0x00130040, 1});
        request("cam:u", {0x00010040, 1});
    }

    Handle receive_picture(u32 size) { return request("cam:u", {0x00070102, buffer, 1, size}).at(3); }

    /// Lends the microphone the first 16 bytes of the scratch memory, and gives the microphone's event.
    Handle map_microphone() {
        const Handle block =
            kernel.create_object(SharedMemory{"block", buffer, 0x1000, physical}, "block").handle;
        REQUIRE(request("mic:u", {0x00010042, 16, 0, block}) == Words{0x00010040, 0});
        // With this handle closed, the service is what keeps the block alive. A later case relies
        // on that when it checks that the object is gone once the memory is given back.
        svc(0x23, {block});
        return request("mic:u", {0x00070000}).at(3);
    }

    // The constructor hands both objects to the console's sources, which own them from then on.
    // These references are for the cases to look through and must not be used to delete anything.
    FakeCamera& camera = *new FakeCamera;
    FakeMicrophone& microphone = *new FakeMicrophone;
    const u32 physical = find_region(memory, buffer)->physical_address;
};

/// Sends a request to the binary pipe, and gives the reply.
Words ask_decoder(BareConsole& console, const Words& request) {
    console.write_words(buffer + 0x8000, request);
    console.set_receive_buffer(buffer + 0x8100, 32);
    console.request("dsp::DSP", {0x000D0082, 3, static_cast<u32>(4 * request.size()), 0, buffer + 0x8000});
    console.request("dsp::DSP", {0x001000C0, 3, 0, 32});
    return console.read_words(buffer + 0x8100, 8);
}

} // namespace

TEST_CASE("the media services answer with what they were told") {
    // The rows run in order on one console, so one can set what the next reads. Numbers are cut to
    // their width: 0x10200 comes back as 0x200. Trimming 323 by 100 out of the middle of 320 by
    // 241 starts at (320 - 323) / 2 = -1, read back as 0xFFFF, and (241 - 100) / 2 = 70. Adding
    // the trimmed size gives 322 and 170.
    struct Exchange {
        const char* service;
        Words request, reply;
    };
    // A request without a reply here gets a plain success.
    const Exchange conversation[] = {
        {"cam:u", {0x000A0080, 640, 480}, {0x000A0080, 0, 4}},
        {"cam:u", {0x000A0080, 400, 240}, {0x000A0040, 0xE0E01BFD}},
        {"cam:u", {0x000A0080, 0, 128}, {0x000A0040, 0xE0E01BFD}},
        {"cam:s", {0x000D0080, 640, 480}, {0x000D0080, 0, 2560}},
        {"cam:u", {0x000D0080, 176, 144}, {0x000D0080, 0, 2304}},
        {"cam:u", {0x000D0080, 100, 3}, {0x000D0040, 0xE0E01BFD}},
        {"cam:u", {0x00090100, 3, 4, 640, 480}},
        {"cam:u", {0x000B0100, 2, 0x10200}},
        {"cam:u", {0x000C0040, 0}, {0x000C0080, 0, 5120}},
        {"cam:u", {0x000C0040, 2}, {0x000C0080, 0, 0x200}},
        {"cam:u", {0x00120140, 2, 323, 100, 320, 241}},
        {"cam:u", {0x00110040, 2}, {0x00110140, 0, 0xFFFF, 70, 322, 170}},
        {"cam:u", {0x00110040, 3}, {0x00110140, 0, 0, 0, 0, 0}},
        {"cam:u", {0x000E0080, 3, 1}},
        {"cam:u", {0x000E0080, 1, 0x100}},
        {"cam:u", {0x000F0040, 1}, {0x000F0080, 0, 0}},
        {"cam:u", {0x000F0040, 2}, {0x000F0080, 0, 1}},
        {"cam:u", {0x00130040, 5}},
        {"cam:u", {0x003B0000}, {0x003B0080, 0, 5}},
        {"cam:u", {0x00010040, 3}},
        {"cam:u", {0x00030040, 3}, {0x00030080, 0, 1}},
        {"cam:u", {0x00130040, 4}},
        {"cam:u", {0x003B0000}, {0x003B0080, 0, 4}},
        {"cam:u", {0x00030040, 1}, {0x00030080, 0, 0}},
        {"cam:u", {0x00030040, 2}, {0x00030080, 0, 1}},
        {"cam:u", {0x00130040, 0xA}},
        {"cam:u", {0x003B0000}, {0x003B0080, 0, 2}},
        {"cam:u", {0x00010040, 3}},
        {"cam:u", {0x00030040, 3}, {0x00030080, 0, 0}},
        {"cam:u", {0x00030040, 0}, {0x00030080, 0, 1}},
        {"cam:u", {0x003E0040, 1}},
        {"cam:u",
         {0x002B0000},
         {0x002B0440, 0, 0, 0x3F800000, 0, 0xC20C0000, 0, 0, 0, 0x42800000, 0x42800000, 0x437A0000,
          0x420C0000, 0x01E00280, 0, 0, 0, 0}},
        {"cam:u", {0x00390000}},
        {"cam:u", {0x000F0040, 2}, {0x000F0080, 0, 0}},

        {"mic:u", {0x00010042, 16, 0, 0x777}, {0x00010040, 0xD8E007F7}},
        {"mic:u", {0x00080040, 0x155}},
        {"mic:u", {0x00090000}, {0x00090080, 0, 0x55}},
        {"mic:u", {0x000A0040, 2}},
        {"mic:u", {0x000B0000}, {0x000B0080, 0, 1}},
        {"mic:u", {0x000D0040, 0x100}},
        {"mic:u", {0x000E0000}, {0x000E0080, 0, 0}},
        {"mic:u", {0x000C0082, 5, 6, 0x4A, buffer}, {0x000C0042, 0, 0x4A, buffer}},
        {"mic:u", {0x00040040, 1}},
        {"mic:u", {0x00060000}, {0x00060080, 0, 0}},

        {"y2r:u", {0x00200040, 5}},
        {"y2r:u", {0x001F0000}, {0x001F0140, 0, 0x01930100, 0x002F0077, 0xE6CD01DB, 0xE2AF0A7C}},
        {"y2r:u", {0x00210040, 2}, {0x00210140, 0, 0x0198012A, 0x006400D0, 0xE4220204, 0xDD6510F2}},
        {"y2r:u", {0x00010040, 0x104}},
        {"y2r:u", {0x00030040, 3}},
        {"y2r:u", {0x00050040, 2}},
        {"y2r:u", {0x00070040, 7}},
        {"y2r:u", {0x001A0040, 0x10190}},
        {"y2r:u", {0x001C0040, 0x1F0}},
        {"y2r:u", {0x00220040, 0x1FF}},
        {"y2r:u", {0x000B0040, 9}},
        {"y2r:u", {0x000A0000}, {0x000A0080, 0, 0}},
        {"y2r:u", {0x000C0000}, {0x000C0080, 0, 9}},
        {"y2r:u", {0x001B0000}, {0x001B0080, 0, 400}},
        {"y2r:u", {0x002D0000}, {0x002D0100, 0, 0x01020304, 0x01F00190, 0x01FF0005}},
        {"y2r:u", {0x002C0000}},
        {"y2r:u", {0x002D0000}, {0x002D0100, 0, 0, 0, 0x00FF0000}},
    };
    BareConsole console;
    const LogCapture log;
    for (const auto& [service, request, reply] : conversation) {
        INFO(fmt::format("{} {:08X}", service, request[0]));
        CHECK(console.request(service, request) ==
              (reply.empty() ? Words{(request[0] & 0xFFFF0000) | 0x40, 0} : reply));
    }
    CHECK(log.messages() == std::vector<std::string>{"cam: port 1 captures with no camera on it"});
}

TEST_CASE("a camera gives one picture for each buffer, a frame after it is asked, in its active context") {
    MediaConsole console;
    console.request("cam:u", {0x00130040, 1});
    console.request("cam:u", {0x001E0200, 1, 3, 1, 0, 0, 0, 0, 2});
    console.request("cam:u", {0x00140080, 1, 2});
    // The buffer is given before the capture starts, and two frames' time then brings nothing. The
    // picture is due one frame after the start, to the cycle.
    const Handle received = console.receive_picture(100);
    console.pass(2 * fifteenth_of_a_second);
    console.request("cam:u", {0x00010040, 1});
    console.pass(fifteenth_of_a_second - 1);
    CHECK(!console.take_signal(received));
    CHECK(console.request("cam:u", {0x00080040, 1}).back() == 0);

    console.pass(1);
    CHECK(console.take_signal(received));
    CHECK(console.request("cam:u", {0x00080040, 1}).back() == 1);
    // With no frame from the source the picture is black, brightness 0 and colour 128. It ends
    // after 8 bytes, although 100 were asked for.
    CHECK(console.read_bytes(buffer, 10) == Bytes{0, 128, 0, 128, 0, 128, 0, 128, 0, 0});
    console.pass(2 * fifteenth_of_a_second);
    CHECK(!console.take_signal(received));

    // A frame that lacks pixels is white.
    console.camera.frame = std::make_shared<CameraFrame>(CameraFrame{Bytes(11), 2, 2});
    // Two by two pixels need 12 bytes of colour, and this frame has 11. The three bytes asked for
    // become four, so that no pixel of two bytes is cut.
    console.receive_picture(3);
    console.pass(fifteenth_of_a_second);
    CHECK(console.read_bytes(buffer, 5) == Bytes{255, 128, 255, 128, 0});
    console.receive_picture(3);
    console.request("cam:u", {0x00020040, 1});
    console.pass(fifteenth_of_a_second);
    CHECK(!console.take_signal(received));
    CHECK(console.camera.switches == "-+-");
}

TEST_CASE("a camera's frames begin at its rate, and the last five are remembered") {
    constexpr u32 interval = 31542571;
    MediaConsole console;
    console.request("cam:u", {0x00330080, 4, 4 << 16});
    console.request("cam:u", {0x00130040, 4});
    const Handle vsync = console.request("cam:u", {0x00050040, 2}).at(3);
    for (int frame = 0; frame < 7; ++frame) {
        console.pass(interval - 1);
        CHECK(!console.take_signal(vsync));
        console.pass(1);
        CHECK(console.take_signal(vsync));
    }
    // Eight times of 8 bytes are asked for, but the receive buffer takes 52 bytes, or 13 words.
    // Five times come newest first, the words after them are zero because older frames are
    // forgotten, and the 0xFF behind the 13 words shows that nothing was written there.
    console.write_bytes(buffer, Bytes(64, 0xFF));
    console.set_receive_buffer(buffer, 52);
    CHECK(console.request("cam:u", {0x002A0080, 2, 8}) == Words{0x002A0042, 0, 52 << 14 | 2, buffer});
    CHECK(console.read_words(buffer, 14) == Words{7 * interval, 0, 6 * interval, 0, 5 * interval, 0,
                                                  4 * interval, 0, 3 * interval, 0, 0, 0, 0, ~0u});
}

TEST_CASE("a title is told of each picture that it had no buffer for") {
    MediaConsole console;
    const Handle error = console.request("cam:u", {0x00060040, 1}).at(3);
    const auto lost_pictures = [&] {
        int count = 0;
        for (int frame = 0; frame < 3; ++frame) {
            console.pass(fifteenth_of_a_second);
            count += console.take_signal(error);
        }
        return count;
    };
    console.start_camera();
    CHECK(lost_pictures() == 3);
    // One buffer serves one picture: the first of the three frames fills it, and the other two are
    // reported as lost.
    console.receive_picture(16);
    CHECK(lost_pictures() == 2);
    console.request("cam:u", {0x00020040, 1});
    CHECK(lost_pictures() == 0);
}

TEST_CASE("the microphone encodes its samples in four ways") {
    // Samples are clipped to -1 and 1, so 3 and -3 give the two ends. For -0.5 the unsigned forms
    // add their middle before rounding: 128 - 63.5 = 64.5 becomes 65. The signed forms round -63.5
    // away from zero to -64, which is 0xC0.
    const Bytes expected[] = {{128, 255, 1, 65, 0, 0, 0, 0},
                              {0x00, 0x80, 0xFF, 0xFF, 0x01, 0x00, 0x01, 0x40},
                              {0, 127, 0x81, 0xC0, 0, 0, 0, 0},
                              {0x00, 0x00, 0xFF, 0x7F, 0x01, 0x80, 0x00, 0xC0}};
    for (u32 encoding = 0; encoding < 4; ++encoding) {
        MediaConsole console;
        console.microphone.sound = {0, 3, -3, -0.5f};
        console.map_microphone();
        console.request("mic:u", {0x00030140, encoding, encoding, 0, 12, 0});
        // One cycle is missing for the fifth sample, so four are written. In the two encodings of
        // one byte, the last four bytes therefore stay zero.
        console.pass(5 * 8192 * (encoding + 1) - 1);
        CHECK(console.read_bytes(buffer, 8) == expected[encoding]);
    }
}

TEST_CASE("the microphone fills its buffer once, or round and round") {
    MediaConsole console;
    for (int level = 1; level < 30; ++level)
        console.microphone.sound.push_back(static_cast<f32>(level) / 127);
    const Handle full = console.map_microphone();
    // The last 4 of the 16 lent bytes hold the position where the next sample goes, and byte 12 is
    // its lowest part. The sound above is made of steps of 1/127, so that encoding 2 writes the
    // plain numbers 0, 1, 2 and so on.
    const auto block = [&] { return console.read_bytes(buffer, 13); };

    // Samples go to bytes 2 to 6, round and round. Four of them fill bytes 2 to 5 and leave the
    // position at 6. At the slower rate three more follow: 4 at byte 6, then 5 and 6 at bytes 2
    // and 3. The event is signalled when the end is reached, not for each tick.
    console.request("mic:u", {0x00030140, 2, 0, 2, 5, 1});
    CHECK(block() == Bytes{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2});
    console.pass(4 * 8192);
    CHECK(block() == Bytes{0, 0, 0, 1, 2, 3, 0, 0, 0, 0, 0, 0, 6});
    CHECK(!console.take_signal(full));
    console.request("mic:u", {0x00040040, 1});
    console.pass(3 * 16384);
    CHECK(block() == Bytes{0, 0, 5, 6, 2, 3, 4, 0, 0, 0, 0, 0, 4});
    CHECK(console.take_signal(full));

    // After a long time, the microphone delivers no more than the buffer holds, and does not make up for the
    // rest.
    console.pass(100 * 16384);
    console.pass(16383);
    CHECK(block() == Bytes{0, 0, 10, 11, 7, 8, 9, 0, 0, 0, 0, 0, 4});

    // The lowest byte of 0x100 is zero, so this run does not repeat. Three ticks bring time for
    // six samples, but it stops after the three that fit, with the position at 8 + 3 = 11.
    console.request("mic:u", {0x00030140, 2, 0, 8, 3, 0x100});
    CHECK(!console.take_signal(full));
    for (int tick = 0; tick < 3; ++tick) console.pass(2 * 8192);
    CHECK(block() == Bytes{0, 0, 10, 11, 7, 8, 9, 0, 12, 13, 14, 0, 11});
    CHECK(console.take_signal(full));
    CHECK(console.request("mic:u", {0x00060000}).back() == 0);

    const ObjectId shared = console.system.mic.shared_memory.value();
    console.request("mic:u", {0x00020000});
    CHECK(!console.kernel.objects.live(shared));
    CHECK(console.microphone.switches == "++-");
}

TEST_CASE("the converter turns each strip of 8 lines by itself") {
    constexpr u32 width = 16, lines = 16, luma = buffer, chroma = buffer + 0x200, output = buffer + 0x400;
    // The pixel at (x, y) of the input must become pixel number `place` of its strip in the output.
    const auto check = [](u32 rotation, bool blocks, auto place) {
        CAPTURE(rotation);
        CAPTURE(blocks);
        BareConsole console;
        Bytes picture(width * lines);
        std::iota(picture.begin(), picture.end(), 0);
        console.write_bytes(luma, picture);
        Y2rParams& job = console.system.y2r;
        job = {.output_format = Y2rParams::Output::rgb24, .rotation = rotation, .block_alignment = blocks};
        job.input_line_width = width;
        job.input_lines = lines;
        // A brightness factor of 256 stands for one, and the other factors are zero. The output
        // then equals the input's brightness, and the chroma, which is not filled in, has no
        // influence.
        job.coefficients = {256};
        job.sending_y = {luma, width * lines};
        job.sending_u = job.sending_v = {chroma, width * lines / 2};
        job.receiving = {output, width * lines * 3};
        y2r_convert(console.system);
        const Bytes converted = console.read_bytes(output, 3 * width * lines);
        for (u32 y = 0; y < lines; ++y)
            for (u32 x = 0; x < width; ++x)
                REQUIRE(converted[3 * (y / 8 * 8 * width + place(x, y % 8))] == picture[y * width + x]);
    };
    check(0, false, [](u32 x, u32 y) { return y * width + x; });
    check(1, false, [](u32 x, u32 y) { return x * 8 + 7 - y; });
    check(2, false, [](u32 x, u32 y) { return (7 - y) * width + 15 - x; });
    check(3, false, [](u32 x, u32 y) { return (15 - x) * 8 + y; });
    // In blocks, a strip becomes tiles of 64 pixels. The rotation turns the pixels inside a tile,
    // and rotation 3 also swaps the strip's two tiles.
    check(0, true, [](u32 x, u32 y) { return x / 8 * 64 + gpu::index_in_tile(x % 8, y); });
    check(1, true, [](u32 x, u32 y) { return x / 8 * 64 + gpu::index_in_tile(7 - y, x % 8); });
    check(3, true, [](u32 x, u32 y) { return (1 - x / 8) * 64 + gpu::index_in_tile(y, 7 - x % 8); });
}

TEST_CASE(
    "numbers that make no sense, from a title or a saved state, reach no other memory and take no time") {
    MediaConsole console;
    const LogCapture log;
    const Bytes untouched(12);

    SUBCASE("the microphone's buffer") {
        console.microphone.sound = {1};
        console.map_microphone();
        // Three ways to miss the 12 bytes for samples: an offset that wraps past zero when the
        // size is added, an end at 18, and a size of one byte where encoding 3 needs two for a
        // sample.
        for (const auto& [offset, size] : {std::pair{0xFFFFFFFEu, 8u}, {10, 8}, {0, 1}}) {
            console.request("mic:u", {0x00030140, 3, 0, offset, size, 1});
            console.pass(4 * 8192);
        }
        // Values like these can come from a saved state. The huge pass must end the sampling at
        // once instead of working through the samples that are due.
        console.system.mic.sampling = MicSampling{255, 255, 1, ~0u, false, ~0u, 0};
        console.pass(u64{1} << 50);
        CHECK(!console.system.mic.sampling);
        CHECK(console.read_bytes(buffer, 12) == untouched);
    }
    SUBCASE("the camera's size") {
        // The single red pixel is stretched over the picture. Its brightness is 0.299 * 255, or
        // 76, and the colour values 85 and 255 are shared by two pixels.
        console.camera.frame = std::make_shared<CameraFrame>(CameraFrame{{255, 0, 0}, 1, 1, true});
        console.start_camera();
        console.request("cam:u", {0x00350080, 0x0301, 0xFFFFFFFF});
        console.system.camera.cameras[0].active_context = 1;
        console.receive_picture(4);
        console.pass(fifteenth_of_a_second);
        CHECK(console.read_bytes(buffer, 6) == Bytes{76, 85, 76, 255, 0, 0});
        CHECK(console.request("cam:u", {0x003B0000}).back() == 1);
    }
    SUBCASE("the converter's size") {
        const Handle ended = console.request("y2r:u", {0x000F0000}).at(3);
        console.request("y2r:u", {0x00180102, buffer, 0, 1, 0xFFFF});
        // A width of 12 is no multiple of 8, a height of 0 has no lines, and the third size is far
        // too large. 400 by 240 is a proper size, but no input has been named. The event is still
        // signalled, or a title would wait for it without end.
        for (const auto& [width, height] : {std::pair{12u, 8u}, {8, 0}, {65528, 65535}, {400, 240}}) {
            console.request("y2r:u", {0x002900C0, 0, height << 16 | width, 0xFF0000});
            console.request("y2r:u", {0x00260000});
            CHECK(console.take_signal(ended));
            CHECK(log.has(fmt::format("y2r: nothing to convert, {}x{}", width, height)));
        }
        CHECK(console.read_bytes(buffer, 12) == untouched);
    }
}

TEST_CASE("an AAC frame that holds further frames gives one, and does not hold up those behind it") {
    MediaConsole console;
    constexpr u32 linear = 0x14000000, fcram = 0x20000000;
    console.memory.map_physical(linear, fcram, 0x1000, memory::permission::read_write,
                                memory::MemoryState::Continuous);
    // The length in an ADTS header counts the header too: 02 7F gives 19 bytes, 7 and three times
    // the 4 of `silence`, while 01 7F gives 11. The decoder takes one block from the first frame
    // and goes on behind its 19 bytes, so three frames of 1024 samples result.
    const std::string silence = "01182007 ", frame = "FFF15040017FFC " + silence;
    const Bytes stream = from_hex("FFF15040027FFC " + silence + silence + silence + frame + frame);
    console.write_bytes(linear, stream);
    const LogCapture log;
    CHECK(ask_decoder(console, {0x00010001, 0, fcram, u32(stream.size())}).at(7) == 3 * 1024);
    CHECK_FALSE(log.has("did not decode"));
}

TEST_CASE(
    "AAC is decoded only within FCRAM, and the services fetch what the renderer drew before they go there") {
    MediaConsole console;
    const LogCapture log;
    constexpr u32 linear = 0x14000000, fcram = 0x20000000, fcram_size = 0x8000000;
    console.memory.map_physical(linear, fcram, 0x1000, memory::permission::read_write,
                                memory::MemoryState::Continuous);
    // The last page of the linear heap, and the one after it, where the heap would go on if FCRAM were
    // larger.
    console.memory.map_physical(linear + fcram_size - 0x1000, fcram + 0x1000, 0x2000,
                                memory::permission::read_write, memory::MemoryState::Private);
    FakeRenderer& renderer = FakeRenderer::install(console.system.gpu);
    const auto fetched = [&] { return fmt::to_string(fmt::join(std::exchange(renderer.calls, {}), ", ")); };

    const Bytes silent_frame{0xFF, 0xF1, 0x50, 0x40, 0x01, 0x7F, 0xFC, 0x01, 0x18, 0x20, 0x07};
    console.write_bytes(linear, silent_frame);
    CHECK(ask_decoder(console, {0x00010001, 0, fcram, 11, fcram + 0x100}) ==
          Words{0x00010001, 0, 1, 1, 11, 0, 0, 1024});
    // 0x800 bytes are 1024 samples of two bytes. The last entry is the pipe's answer on its way to
    // the receive buffer. In the next request the output would begin two bytes before the end of
    // FCRAM, so nothing is fetched or written for it.
    CHECK(fetched() == "write_back 14000000+B, write_back 14000100+800, write_back 00108100+20");
    ask_decoder(console, {0x00010001, 0, fcram, 11, fcram + fcram_size - 2});
    CHECK(fetched() == "write_back 14000000+B, write_back 00108100+20");
    // The first address lies before FCRAM, the second leaves room for 10 of the 11 bytes, and the
    // third would wrap around when the size is added.
    for (const u32 address : {fcram - 1, fcram + fcram_size - 10, 0xFFFFFFFF}) {
        CHECK(ask_decoder(console, {0x00010001, 0, address, 11}) ==
              Words{0x00010001, 0, 0, 2, 11, 0, 0, 1024});
        CHECK(log.has(fmt::format("dsp: AAC data at 0x{:08X}, outside FCRAM", address)));
    }
    fetched();

    // The picture is 8 by 2 pixels of two bytes on both sides, 32 bytes. Read in pieces of 16 with
    // gaps of 4, it spans 16 + 4 + 16 = 0x24 bytes. Written in pieces of 8 with gaps of 8, it
    // spans 4 * 8 + 3 * 8 = 0x38.
    console.request("y2r:u", {0x002900C0, 0x010304, 0x00020008, 0});
    console.request("y2r:u", {0x00130102, linear, 0, 16, 4});
    console.request("y2r:u", {0x00180102, linear + 0x100, 0, 8, 8});
    console.request("y2r:u", {0x00260000});
    CHECK(fetched() == "write_back 14000000+24, write_back 14000100+38");

    console.start_camera();
    console.receive_picture(6);
    console.pass(fifteenth_of_a_second);
    CHECK(fetched() == "write_back 00100000+6");

    console.map_microphone();
    // Starting writes the position, and one period of 8192 cycles then writes one sample and the
    // position again. The service goes by the block's physical address, so the renderer is asked
    // about the linear heap's view of the same memory.
    console.request("mic:u", {0x00030140, 0, 0, 0, 8, 0});
    console.pass(8192);
    CHECK(fetched() == fmt::format("write_back {0:X}+4, write_back {1:X}+1, write_back {0:X}+4",
                                   console.physical - fcram + linear + 12,
                                   console.physical - fcram + linear));
}
