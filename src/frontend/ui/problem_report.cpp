#include "frontend/ui/problem_report.h"

#include <regex>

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

/// The report is pasted in public, so it leaves out whose computer this is, where the others in a room live,
/// and what was typed for a title.
std::string without_secrets(std::string line) {
    static const std::regex internet_address(R"((\d{1,3}(\.\d{1,3}){3}|\[[0-9A-Fa-f:.%]+\])(:\d+)?)");
    static const std::regex quoted_text(R"("(\\.|[^"\\])*")");
    for (const char* variable : {"HOME", "USERPROFILE"}) {
        std::string home = base::environment_variable(variable).value_or("");
        if (home.size() < 2) continue;
        replace_all(line, home, "~");
        // As it stands in quotes.
        replace_all(home, "\\", "\\\\");
        replace_all(line, home, "~");
    }
    line = std::regex_replace(line, internet_address, "…");
    if (line.find("keyboard: ") != line.npos) line = std::regex_replace(line, quoted_text, "\"…\"");
    return line;
}

/// Longer than any in the text, which could end the block otherwise.
std::string fence_for(std::string_view text) {
    std::string fence = "```";
    while (text.find(fence) != text.npos) fence += '`';
    return fence;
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
