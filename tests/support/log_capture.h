// Collects what any thread logs while it lives. One at a time.
#pragma once

#include <string>
#include <vector>

#include "base/log/log.h"
#include "support/finding.h"

class LogCapture {
public:
    explicit LogCapture(base::LogLevel most_verbose = base::LogLevel::info);
    LogCapture(const LogCapture&) = delete;
    ~LogCapture();

    std::vector<std::string> messages() const;

    /// How many messages hold `text`.
    size_t count(std::string_view text) const;
    Finding has(std::string_view text) const;

private:
    base::LogSink sink;
    const base::LogSink* before;
};
