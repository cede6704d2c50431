// Which log records are wanted. A filter is written as directives between commas: "debug" sets the level of
// every target, "morvek_core::kernel=trace" that of the targets which begin so, and a target alone asks for
// all its records.
#pragma once

#include <string>
#include <vector>

#include "base/log/log.h"

namespace base {

/// "ERROR", "WARN" and so on.
std::string_view level_name(LogLevel level);

class LogFilter {
public:
    /// A target that no directive names stays at `info`. A directive that makes no sense is passed over.
    explicit LogFilter(std::string_view text = {});

    /// The longest matching target decides.
    bool wants(LogLevel level, std::string_view target) const;
    LogLevel most_verbose() const;

private:
    struct Directive {
        std::string prefix;
        LogLevel level;
    };

    void set(std::string_view prefix, LogLevel level);

    /// Longest prefix first; the last one is empty and matches everything.
    std::vector<Directive> directives;
};

} // namespace base
