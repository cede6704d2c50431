/*
 * Gathers log messages in one process-wide guarded vector: building a capture puts its sink in
 * place, and destroying it restores the previous sink and then empties the vector.
 */
#include "support/log_capture.h"

#include <algorithm>

#include "base/guarded.h"

namespace {

base::Guarded<std::vector<std::string>> captured;

void capture(base::LogLevel, std::string_view, std::string_view message) {
    captured.with([&](auto& all) { all.emplace_back(message); });
}

} // namespace

LogCapture::LogCapture(base::LogLevel most_verbose)
    : sink{most_verbose, [](base::LogLevel, std::string_view) { return true; }, capture},
      before(base::set_log_sink(&sink)) {}

LogCapture::~LogCapture() {
    base::set_log_sink(before);
    // Emptied only once the old sink is back, so the next capture starts without these messages.
    captured.with([](auto& all) { all.clear(); });
}

std::vector<std::string> LogCapture::messages() const {
    return captured.with([](const auto& all) { return all; });
}

Finding LogCapture::has(std::string_view text) const {
    return count(text) > 0 ? Finding{true} : not_found_among(messages());
}

size_t LogCapture::count(std::string_view text) const {
    return std::ranges::count_if(messages(), [&](const auto& line) { return line.find(text) != line.npos; });
}
