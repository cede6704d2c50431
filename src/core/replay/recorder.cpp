#include "core/replay/recorder.h"

#include <cmath>

#include "base/log/log.h"
#include "base/system_error.h"
#include "base/text.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::replay"};

/// The shortest text that reads back the same: "0.0", "-0.5", "1e-5", "1.5e16", "NaN", "inf".
std::string axis_text(f32 value) {
    if (std::isnan(value)) return "NaN";
    const std::string text = fmt::format("{}", value);
    if (const size_t e = text.find('e'); e != text.npos)
        return fmt::format("{}e{}", text.substr(0, e), *base::parse_integer<int>(text.substr(e + 1)));
    return std::isinf(value) || text.find('.') != text.npos ? text : text + ".0";
}

std::string line_for(u64 frame, const PadInput& input) {
    return fmt::format("{} {:x} {} {} {} {} {} {} {} {}\n", frame, input.buttons, axis_text(input.circle_x),
                       axis_text(input.circle_y), input.touching ? input.touch_x : -1,
                       input.touching ? input.touch_y : -1, axis_text(input.tilt_x), axis_text(input.tilt_y),
                       axis_text(input.cstick_x), axis_text(input.cstick_y));
}

/// The input without what the title cannot see, such as where a lifted stylus was.
PadInput essentials(PadInput input) {
    input.touching = input.touching != 0;
    if (!input.touching) input.touch_x = input.touch_y = 0;
    input.reserved = 0;
    return input;
}

/// Flushes every line, so that the recording of a run that crashes is whole.
bool write_out(std::FILE* file, std::string_view line) {
    return std::fwrite(line.data(), 1, line.size(), file) == line.size() && std::fflush(file) == 0;
}

} // namespace

base::Result<InputRecorder> InputRecorder::create(const std::filesystem::path& path, u64 clock) {
    auto file = base::open_file(path, "wb");
    TRY(file);
    if (!write_out(file->get(), fmt::format("clock {}\n", clock))) return base::last_c_library_error();
    return InputRecorder(std::move(*file));
}

void InputRecorder::record(const PadInput& input) {
    if (essentials(input) != last_input && !write_out(file.get(), line_for(frames, input)))
        logger.warn("could not write to the input recording");
    last_input = essentials(input);
    ++frames;
}

} // namespace core
