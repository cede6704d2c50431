#include "frontend/ui/problem_report.h"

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

    // The fence makes a report form show the log as code.
    report += "\n```\n";
    for (const std::string& line : std::span(log.lines).last(std::min(log.lines.size(), max_log_lines)))
        report += line + '\n';
    return report + "```\n";
}

} // namespace frontend
