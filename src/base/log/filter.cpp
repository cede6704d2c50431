/*
 * Parses directives into a list of prefixes with levels and answers from it whether a record is
 * wanted. The constructor begins with an empty prefix at `info`, lets a later directive replace an
 * earlier one for the same prefix, and sorts by falling length, so that `wants` can stop at its
 * first match.
 */
#include "base/log/filter.h"

#include <algorithm>
#include <optional>

#include "base/text.h"

namespace base {
namespace {

// In the order of `LogLevel`, since positions are converted to levels and back.
constexpr std::string_view level_names[] = {"OFF", "ERROR", "WARN", "INFO", "DEBUG", "TRACE"};

std::optional<LogLevel> level_named(std::string_view name) {
    const auto found = std::ranges::find(level_names, ascii_upper(trim(name)));
    if (found == std::end(level_names)) return std::nullopt;
    return static_cast<LogLevel>(found - std::begin(level_names));
}

} // namespace

std::string_view level_name(LogLevel level) {
    return level_names[static_cast<size_t>(level)];
}

LogFilter::LogFilter(std::string_view text) {
    set("", LogLevel::info);
    for (const std::string_view directive : split(text, ',')) {
        const auto sides = split(directive, '=');
        const std::string_view target = trim(sides.front());
        // Without "=" the only side is tried as a level first: "debug" sets the default, while an
        // unknown word becomes a target.
        if (const auto level = level_named(sides.back())) {
            set(sides.size() == 1 ? "" : target, *level);
        } else if (sides.size() == 1 && !target.empty()) {
            set(target, LogLevel::trace);
        }
    }
    std::ranges::sort(directives, std::greater{}, [](const Directive& one) { return one.prefix.size(); });
}

void LogFilter::set(std::string_view prefix, LogLevel level) {
    std::erase_if(directives, [&](const Directive& one) { return one.prefix == prefix; });
    directives.push_back({std::string(prefix), level});
}

bool LogFilter::wants(LogLevel level, std::string_view target) const {
    const auto matches = [&](const Directive& one) { return target.starts_with(one.prefix); };
    // The empty prefix matches any target, so the search cannot come back empty-handed.
    return level <= std::ranges::find_if(directives, matches)->level;
}

LogLevel LogFilter::most_verbose() const {
    return std::ranges::max(directives, {}, &Directive::level).level;
}

} // namespace base
