#include "frontend/ui/problem_report.h"

#include <algorithm>

#include "base/environment.h"
#include "base/log/logger.h"
#include "base/machine.h"
#include "core/console.h"
#include "core/version.h"
#include "frontend/settings/settings.h"

namespace frontend {

namespace {

constexpr size_t max_log_lines = 40;
constexpr char unknown[] = "unknown";

std::string_view region_of(std::string_view product_code) {
    constexpr std::pair<char, std::string_view> regions[] = {
        {'A', "World"}, {'C', "CHN"}, {'E', "USA"}, {'J', "JPN"}, {'K', "KOR"}, {'P', "EUR"}, {'T', "TWN"},
    };
    product_code = product_code.substr(0, product_code.find_last_not_of('\0') + 1);
    for (const auto& [letter, region] : regions)
        if (product_code.ends_with(letter)) return region;
    return unknown;
}

void replace_all(std::string& text, std::string_view from, std::string_view to) {
    for (size_t at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
        text.replace(at, from.size(), to);
}

size_t count_digits(std::string_view text) {
    return std::min(text.find_first_not_of("0123456789"), text.size());
}

/// How much of the text's beginning is an address on the internet, with its port.
size_t address_length(std::string_view text) {
    size_t length = 0;
    if (text.starts_with('[')) {
        const size_t end = text.find_first_not_of("0123456789ABCDEFabcdef:.%", 1);
        if (end == text.npos || end == 1 || text[end] != ']') return 0;
        length = end + 1;
    } else {
        for (int part = 0; part < 4; ++part) {
            if (part > 0 && !text.substr(length++).starts_with('.')) return 0;
            const size_t digits = count_digits(text.substr(length, 3));
            if (digits == 0) return 0;
            length += digits;
        }
    }
    const std::string_view rest = text.substr(length);
    const size_t port = rest.starts_with(':') ? count_digits(rest.substr(1)) : 0;
    return port > 0 ? length + 1 + port : length;
}

std::string without_addresses(std::string_view text) {
    std::string kept;
    while (!text.empty()) {
        const size_t length = address_length(text);
        length > 0 ? kept += "…" : kept += text.front();
        text.remove_prefix(std::max<size_t>(length, 1));
    }
    return kept;
}

/// Leaves out the text between quotes. Within them, a backslash belongs to the character after it.
std::string without_quoted_text(std::string_view text) {
    std::string kept;
    for (size_t at = 0; at < text.size(); ++at) {
        kept += text[at];
        if (text[at] != '"') continue;
        kept += "…\"";
        for (++at; at < text.size() && text[at] != '"'; ++at)
            if (text[at] == '\\') ++at;
    }
    return kept;
}

/// The report is pasted in public, so it leaves out whose computer this is, where the others in a room live,
/// and what was typed for a title. A title can print what it likes, and at any length.
std::string without_secrets(std::string line) {
    for (const char* variable : {"HOME", "USERPROFILE"}) {
        std::string home = base::environment_variable(variable).value_or("");
        if (home.size() < 2) continue;
        replace_all(line, home, "~");
        // In quotes, the folder has its backslashes doubled.
        replace_all(home, "\\", "\\\\");
        replace_all(line, home, "~");
    }
    line = without_addresses(line);
    return line.find("keyboard: ") == line.npos ? line : without_quoted_text(line);
}

/// A fence that is longer than any in the text, which could end the block otherwise.
std::string fence_for(std::string_view text) {
    size_t run = 0, longest = 2;
    for (const char letter : text) {
        run = letter == '`' ? run + 1 : 0;
        longest = std::max(longest, run);
    }
    return std::string(longest + 1, '`');
}

} // namespace

std::string problem_report(std::string_view name, const core::System& system) {
    const base::RecentLog log = base::journal().recent();
    const std::optional<u64> program_id = program_id_of(system);

    std::string report;
    const auto add = [&](std::string_view label, std::string_view value) {
        report += fmt::format("{}: {}\n", label, value);
    };
    add("Name", name);
    add("Serial", program_id ? title_key(*program_id) : unknown);
    add("Region", region_of(product_code_of(system)));
    add("OS", base::system_name());
    add("CPU", base::processor_name().value_or(unknown));
    add("GPU", log.gpu_name.value_or(unknown));
    add("Morvek version", fmt::format("v{}", core::version));
    add("Recompiled", runs_recompiled_code(system) ? "yes" : "no");
    add("Status", "");
    add("What happens", "");

    std::string lines;
    for (const std::string& line : std::span(log.lines).last(std::min(log.lines.size(), max_log_lines)))
        lines += without_secrets(line) + '\n';
    // The fence makes a report form show the log as code.
    const std::string fence = fence_for(lines);
    return fmt::format("{}\n{}\n{}{}\n", report, fence, lines, fence);
}

} // namespace frontend
