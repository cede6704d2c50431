/*
 * Turns the text of a recording into a Replay and then steps through it. Parsing is all or
 * nothing: the first line must give the clock, and the first later line that cannot be read ends
 * it with an error that quotes the line. Playback keeps its place in the Replay itself, so each
 * call continues from where the last one stopped.
 */
#include "core/replay/replay.h"

#include <limits>

#include "base/files.h"
#include "base/text.h"

namespace core {

namespace {

base::Error bad_recording(std::string_view text) {
    return base::fail("bad recording, {}", text);
}

/// A number beyond a float's range is infinite or zero.
template <class Float = f32> std::optional<f32> parse_axis(std::string_view text) {
    // `std::from_chars` takes no leading plus. In "+-1" it is left in place, so that the text
    // fails instead of passing as -1.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Float value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error == std::errc::invalid_argument || end != text.data() + text.size()) return std::nullopt;
    if (error == std::errc{}) return static_cast<f32>(value);
    // Only the range of a float was exceeded, so a double gets a try: 1e-50 fits there, and the
    // cast above makes it 0.
    if constexpr (std::same_as<Float, f32>) return parse_axis<f64>(text);

    // Beyond a double as well, the sign of the exponent decides: "1e-400" gives 0 and "-1e400"
    // gives minus infinity.
    const bool tiny = base::ascii_lower(text).find("e-") != text.npos;
    return (text.starts_with('-') ? -1.0f : 1.0f) * (tiny ? 0 : std::numeric_limits<f32>::infinity());
}

std::optional<ReplayEntry> parse_entry(std::string_view line) {
    std::vector<std::string> fields = base::split_words(line);
    if (fields.size() != 6 && fields.size() != 8 && fields.size() != 10) return std::nullopt;
    // Shorter lines lack the C-stick, or the tilt too. Those fields then read as zero.
    fields.resize(10, "0");

    bool readable = true;
    // Notes a failure but goes on with 0, so that the entry can be built in one expression and
    // judged at the end.
    const auto take = [&](auto parsed) {
        readable &= parsed.has_value();
        return parsed.value_or(0);
    };
    const i32 touch_x = take(base::parse_integer<i32>(fields[4]));
    // Designated initializers must follow the order of PadInput's members, so the C-stick comes
    // before the tilt here, though the line has them the other way round.
    const ReplayEntry entry{take(base::parse_integer<u64>(fields[0])),
                            {.buttons = take(base::parse_integer<u32>(fields[1], 16)),
                             .circle_x = take(parse_axis(fields[2])),
                             .circle_y = take(parse_axis(fields[3])),
                             .cstick_x = take(parse_axis(fields[8])),
                             .cstick_y = take(parse_axis(fields[9])),
                             .tilt_x = take(parse_axis(fields[6])),
                             .tilt_y = take(parse_axis(fields[7])),
                             .touching = touch_x >= 0,
                             .touch_x = static_cast<u16>(touch_x),
                             .touch_y = static_cast<u16>(take(base::parse_integer<i32>(fields[5])))}};
    return readable ? std::optional(entry) : std::nullopt;
}

std::optional<u64> parse_clock(std::string_view line) {
    constexpr std::string_view label = "clock ";
    if (!line.starts_with(label)) return std::nullopt;
    return base::parse_integer<u64>(base::trim(line.substr(label.size())));
}

} // namespace

base::Result<Replay> parse_replay(const std::filesystem::path& path) {
    const auto text = base::read_text_file(path);
    TRY(text);
    return parse_replay_text(*text);
}

base::Result<Replay> parse_replay_text(std::string_view text) {
    if (!base::is_utf8(text)) return base::fail("the file is not UTF-8 text");
    const std::vector<std::string_view> lines = base::split_lines(text);
    if (lines.empty()) return bad_recording("empty");
    const auto clock = parse_clock(lines.front());
    if (!clock) return bad_recording("no clock");

    Replay replay{.clock = *clock};
    for (const std::string_view line : std::span(lines).subspan(1)) {
        const auto entry = parse_entry(line);
        if (!entry) return bad_recording(line);
        replay.entries.push_back(*entry);
    }
    return replay;
}

PadInput replayed_input(Replay& replay, u64 frame) {
    // Several entries may have come due since the last call, and the last of them wins. With
    // entries at 0, 3 and 7, frame 5 leaves the cursor at 2 and gives the input of 3. Before the
    // first entry is due, the input is a default PadInput.
    while (replay.cursor < replay.entries.size() && replay.entries[replay.cursor].frame <= frame)
        replay.current = replay.entries[replay.cursor++].input;
    return replay.current;
}

} // namespace core
