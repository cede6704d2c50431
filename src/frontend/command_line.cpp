/*
 * Turns the program's arguments into a `CommandLine`, or into the reason to end early. Two tables
 * describe the options: switches set a flag, and value options take the next argument and pass it
 * to their own parser. Other arguments are taken as the game's path unless they begin with a dash.
 * A plain option can be added with a field and a table row, without touching the loop.
 */
#include "frontend/command_line.h"

#include <algorithm>

#include "base/text.h"

namespace frontend {

namespace {

struct Switch {
    std::string_view name;
    bool CommandLine::*member;
};

constexpr Switch switches[] = {
    {"--new3ds", &CommandLine::new3ds},
    {"--profile", &CommandLine::profile},
    {"--interpreter", &CommandLine::interpreter},
    {"--mute", &CommandLine::mute},
    {"--test-pattern", &CommandLine::test_pattern},
};

std::optional<Rasterizer> parse_rasterizer(std::string_view name) {
    if (name == "hardware" || name == "gpu" || name == "vulkan") return Rasterizer::hardware;
    if (name == "software" || name == "cpu") return Rasterizer::software;
    return std::nullopt;
}

// Gives `store` a parser that takes nothing but the text, for whichever integer type the field
// has.
template <class T> std::optional<T> parse_decimal(std::string_view text) {
    return base::parse_integer<T>(text);
}

/// False when `parse` makes nothing of the text.
template <auto member, auto parse> bool store(CommandLine& args, std::string_view text) {
    // The result goes into the field even when it is empty; the caller then ends the parsing, so
    // no half-read options are used.
    args.*member = parse(text);
    return (args.*member).has_value();
}

struct ValueOption {
    std::string_view name;
    std::string_view needs;
    bool (*store)(CommandLine&, std::string_view value);
    // A format string in which `{}` becomes the refused text. It is chosen while running, hence
    // `fmt::runtime` where it is used.
    std::string_view refusal;
};

constexpr ValueOption value_options[] = {
    {"--renderer", "a value", store<&CommandLine::renderer, display::parse_renderer_kind>,
     "unknown renderer '{}'"},
    {"--rasterizer", "a value", store<&CommandLine::rasterizer, parse_rasterizer>, "unknown rasterizer '{}'"},
    {"--scale", "a value", store<&CommandLine::scale, parse_decimal<u32>>, "'{}' is not a scale"},
    {"--headless", "a frame count", store<&CommandLine::headless, parse_decimal<u64>>,
     "'{}' is not a frame count"},
    {"--recompiled", "a path", store<&CommandLine::recompiled_path, base::text_to_path>},
    {"--data", "a directory", store<&CommandLine::data, base::text_to_path>},
};

template <class Option, size_t count>
const Option* find_option(const Option (&table)[count], std::string_view name) {
    // Compares whole names, so "--scale=2" matches nothing and is reported as an unknown option.
    const Option* found = std::ranges::find(table, name, &Option::name);
    return found == std::end(table) ? nullptr : found;
}

} // namespace

base::Result<CommandLine, EarlyExit> parse_command_line(std::span<const std::string> arguments) {
    CommandLine args;
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        if (*argument == "-h" || *argument == "--help") return EarlyExit{.shows_usage = true};

        if (const Switch* given = find_option(switches, *argument)) {
            args.*given->member = true;
        } else if (const ValueOption* option = find_option(value_options, *argument)) {
            // Steps on to the value, which is taken whatever it looks like: in "--data --mute" the
            // directory is "--mute", and sound stays on.
            if (++argument == arguments.end())
                return EarlyExit{.error = fmt::format("{} needs {}", option->name, option->needs)};
            if (!option->store(args, *argument))
                return EarlyExit{.error = fmt::format(fmt::runtime(option->refusal), *argument)};
        } else if (argument->starts_with('-')) {
            // Only names found in neither table get here. A lone "-" is refused as well.
            return EarlyExit{.error = fmt::format("unknown option '{}'", *argument)};
        } else {
            // When several paths are given, the last one counts.
            args.game_path = base::text_to_path(*argument);
        }
    }
    // Checked after the loop, since the game may follow the option. `headless` is tested for being
    // given, so a count of 0 needs a game too.
    if (args.headless && !args.game_path && !args.test_pattern)
        return EarlyExit{.shows_usage = true, .error = "--headless needs a game"};
    return args;
}

} // namespace frontend
