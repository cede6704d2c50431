// The computer's camera and microphone on their way to a title.
#include <doctest/doctest.h>

#include <future>
#include <numeric>

#include "base/files.h"
#include "base/image/image.h"
#include "frontend/apply_settings.h"
#include "frontend/devices/camera_formats.h"
#include "frontend/devices/microphone.h"
#include "support/eventually.h"
#include "support/playing.h"

#include "core/system.h"

using namespace frontend;
using platform::CameraFormat;
using enum platform::FrameEncoding;

namespace {

using Samples = std::vector<f32>;
using Bytes = std::vector<u8>;

// The buffer starts out as nines, so a sample that read_resampled leaves unwritten shows up in the
// comparison instead of passing for silence.
Samples take(MicrophoneRing& ring, f64 rate, size_t count) {
    Samples samples(count, 9);
    read_resampled(ring, rate, samples);
    return samples;
}

Samples hear(core::MicrophoneSource& source) {
    Samples samples(3, 9);
    source.read(32000, samples);
    return samples;
}

} // namespace

// The story records each session as its name and an opening bracket, then a closing bracket at its
// end. An order such as "first()last(" therefore also proves that the two sessions did not
// overlap.
TEST_CASE("a slow device holds nobody up, is never opened twice, and ends as it was last asked") {
    base::Guarded<std::string> story;
    const auto tell = [&](std::string_view word) { story.with([&](std::string& text) { text += word; }); };
    const auto told = [&] { return story.with([](const std::string& text) { return text; }); };
    std::promise<void> opened;
    // The future is shared because every session made here gets its own copy and waits on the one
    // promise.
    const auto session = [&, slowness = opened.get_future().share()](std::string name) {
        return [&tell, slowness, name](const std::stop_token& stop) {
            tell(name + "(");
            slowness.wait();
            eventually([&] { return stop.stop_requested(); });
            tell(")");
        };
    };
    {
        DeviceThread thread("device");
        REQUIRE(thread.begin(session("first")));
        REQUIRE(eventually([&] { return told() == "first("; }));
        // The first session still waits for the promise, so these thousand are replaced before
        // they can run, and none writes its name. If begin waited for the running session, the
        // test would hang here, as the promise is kept only further down.
        for (int i = 0; i < 1000; ++i) thread.begin(session("passing"))->request_stop();
        REQUIRE(thread.begin(session("last")));
        CHECK(told() == "first(");
        opened.set_value();
        REQUIRE(eventually([&] { return told() == "first()last("; }));
    }
    // Leaving the block destroys the thread. The last bracket is checked without waiting, so the
    // destructor has to stop the session and see it end.
    CHECK(told() == "first()last()");
}

TEST_CASE("the microphone's ring mixes down, resamples, and keeps the sound recent") {
    MicrophoneRing ring{.rate = 48000};
    // Three frames of four channels become their averages 0.25, 0.75 and -0.5.
    append_frames(ring, Samples{0.5, 0.5, 0, 0, 1, 1, 1, 0, -1, -1, 0, 0}, 4);
    CHECK(take(ring, 0, 2) == Samples{0, 0});
    // At 64000 each output sample moves 0.75 of an input sample. Position 0.75 gives 0.25 + 0.75 *
    // 0.5 = 0.625 and position 1.5 gives 0.125. Position 2.25 would need a fourth sample, so
    // silence comes out and the position stays.
    CHECK(take(ring, 64000, 4) == Samples{0.25, 0.625, 0.125, 0});
    append_frames(ring, Samples{0.5}, 1);
    // Reading goes on at 2.25, between -0.5 and the new 0.5, which gives -0.25. Position 3 has no
    // sample after it to blend with, so it is silence again.
    CHECK(take(ring, 64000, 2) == Samples{-0.25, 0});

    Samples ramp(50000);
    std::iota(ramp.begin(), ramp.end(), 0.0f);
    append_frames(ring, ramp, 1);
    CHECK(ring.samples.size() == 48000);
    // The ring keeps one second, 48000 samples. A reader that has fallen behind skips to 2400
    // samples before the end, 50 ms, so it starts at 50000 - 2400 = 47600 and steps by 48000 /
    // 16000 = 3.
    CHECK(take(ring, 16000, 2) == Samples{47600, 47603});
}

TEST_CASE("of a camera's formats the size counts first, then the encoding, then the rate") {
    // The best format stands last in each list. In the first, yuyv at 15 frames beats mjpeg at 30,
    // as the encoding counts before the rate; in the third, 30000/1001, about 29.97, is preferred
    // to 60.
    const std::vector<CameraFormat> lists[] = {
        {{1280, 720, yuyv, 30}, {640, 480, mjpeg, 30}, {640, 480, yuyv, 15}},
        {{640, 480, nv12, 30}, {640, 480, gray, 30}, {640, 480, yuyv, 30}},
        {{1920, 1080, rgb, 30}, {1920, 1080, mjpeg, 60}, {1920, 1080, mjpeg, 30000, 1001}},
    };
    for (const auto& offered : lists) CHECK(best_format(offered) == offered.back());
    CHECK(!best_format({}));
}

TEST_CASE("a camera's frame is clamped to RGB, and refused when it is too short") {
    // Two pixels share one pair of colour values. Luma 16 and 235 with neutral colour give pure
    // black and white, and the second pair goes out of range on both sides: green would be
    // negative in the last pixel and becomes 0.
    CHECK(frame_to_rgb({4, 1, yuyv}, Bytes{16, 128, 235, 128, 255, 255, 0, 255})->pixels ==
          Bytes{0, 0, 0, 255, 255, 255, 255, 125, 255, 184, 0, 238});
    // These are the exact sizes for 3 by 3, an odd width and height: nv12 needs 9 bytes of luma
    // and 6 of colour, as the halved rows round up to two. One byte less is refused.
    for (const auto& [encoding, size] : {std::pair{yuyv, 18}, {nv12, 15}, {rgb, 27}, {bgr, 27}, {gray, 9}}) {
        CHECK(frame_to_rgb({3, 3, encoding}, Bytes(size)));
        CHECK(!frame_to_rgb({3, 3, encoding}, Bytes(size - 1)));
    }
    // A hundred bytes are more than the raw encodings above need, yet a compressed frame is not
    // accepted here.
    CHECK(!frame_to_rgb({3, 3, mjpeg}, Bytes(100)));
}

TEST_CASE("the cameras see what the settings name, from the boot on and after each change") {
    Playing playing;
    App& app = playing.app;
    const auto picture = playing.folder / "wide.png";
    REQUIRE(base::write_png(picture, Bytes(2000 * 50 * 4, 200), 2000, 50));
    app.settings.camera = CameraChoice::Picture;
    app.settings.camera_picture = picture;
    for (int boots = 0; boots < 2; ++boots) playing.boot("marks");
    // The reference is taken after the last boot and follows the source as apply_settings replaces
    // or clears it.
    auto& camera = playing.system().sources.camera;
    REQUIRE(camera);
    // The picture is scaled to a width of 1280 with its shape kept: 50 * 1280 / 2000 = 32 rows,
    // three bytes to a pixel.
    CHECK(camera->latest_frame()->pixels == Bytes(1280 * 32 * 3, 200));
    CHECK(!camera->latest_frame()->fill);
    apply_settings(app);
    // Two boots make two lines. Applying unchanged settings does not open the picture again.
    CHECK(playing.log.count("the cameras see ") == 2);

    REQUIRE(base::write_png(playing.folder / "too wide.png", Bytes(16385 * 4), 16385, 1));
    for (const auto& unusable : {playing.folder / "missing.png", playing.folder / "too wide.png"}) {
        app.settings.camera_picture = unusable;
        apply_settings(app);
        CHECK(!camera);
        // Taking the message out leaves none behind, so the check after the second apply_settings
        // shows that the same failure is reported once only.
        const std::string message = std::exchange(app.ui.message, std::nullopt).value();
        CHECK(message.starts_with(fmt::format("could not open {}, ", base::path_to_text(unusable))));
        apply_settings(app);
        CHECK(!app.ui.message);
    }

    // The title captures already, and the computer has no camera.
    const ScopedVariable driver("SDL_CAMERA_DRIVER", "dummy");
    playing.system().camera.ports[1].capturing = true;
    app.settings.camera = CameraChoice::Webcam;
    apply_settings(app);
    CHECK(eventually([&] { return playing.log.has("no camera to see with, "); }));
    // The source exists although no device could be opened, and it simply has no frame to give.
    CHECK(!camera->latest_frame());
}

TEST_CASE(
    "the microphone is open only while the title samples and the settings allow it; blowing needs neither") {
    Playing playing;
    App& app = playing.app;
    const auto sound = playing.folder / "sound.raw";
    // Each byte is the same, so wherever the device starts to read, every float has the bits
    // 3E3E3E3E, and resampling a constant level does not change it.
    REQUIRE(base::write_file(sound, Bytes(16 << 20, 0x3E)));
    const ScopedVariable driver("SDL_AUDIO_DRIVER", "disk"),
        input("SDL_AUDIO_DISK_INPUT_FILE", base::path_to_text(sound));
    playing.boot("marks");
    core::System& system = playing.system();
    const auto& microphone = system.sources.microphone;
    const auto sample = [&](bool on) {
        system.mic.sampling = on ? std::optional(core::MicSampling{}) : std::nullopt;
        update_host_sources(system);
    };

    sample(true);
    CHECK(hear(*microphone) == Samples{0, 0, 0});
    microphone_blow(app.held, true);
    // The upper 24 bits of the state become a value from -1 up to 1, scaled by 0.8: 1015568748 >>
    // 8 is 3967065, which gives about -0.42. The states are fixed, so the noise has to be the same
    // on every run.
    const auto noise = [](u32 state) { return (static_cast<f32>(state >> 8) / 8388608 - 1) * 0.8f; };
    CHECK(hear(*microphone) == Samples{noise(1015568748), noise(1586005467), noise(2165703038)});
    microphone_blow(app.held, false);
    CHECK(!playing.log.has("the microphone"));

    const Samples level(3, std::bit_cast<f32>(0x3E3E3E3E));
    app.settings.microphone = MicrophoneChoice::Computer;
    apply_settings(app);
    CHECK(eventually([&] { return hear(*microphone) == level; }));
    // Titles switch the microphone off and on for each recording.
    for (int i = 0; i < 100; ++i) {
        // The silence must come at once, although the device itself may stay open.
        sample(false);
        CHECK(hear(*microphone) == Samples{0, 0, 0});
        sample(true);
    }
    CHECK(eventually([&] { return hear(*microphone) == level; }));
    // A single line after a hundred switches shows that the device stayed open through the short
    // pauses. Only the longer pause below closes it.
    CHECK(playing.log.count("the microphone is on, ") == 1);
    sample(false);
    CHECK(eventually([&] { return playing.log.has("the microphone is off"); }));

    app.game.reset();
    // The system is gone with the game, so only the log is consulted here: each opening must have
    // its closing.
    CHECK(eventually([&] {
        return playing.log.count("the microphone is on, ") == playing.log.count("the microphone is off");
    }));
}
