#include "frontend/jobs/explorer.h"

#include "base/environment.h"
#include "base/log/log.h"
#include "base/process.h"
#include "base/text.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

} // namespace

std::optional<std::string> open_in_explorer(const std::filesystem::path& folder) {
    // A relative path could begin with "-" and pass for an option.
    std::error_code ignored;
    const std::string path = base::path_to_text(std::filesystem::absolute(folder, ignored).make_preferred());
    const auto launched =
        base::launch_process({.program = base::on_windows ? "explorer" : "xdg-open", .args = {path}});
    if (launched) return std::nullopt;
    logger.warn("showing {}: {}", base::path_to_text(folder), launched.error());
    return fmt::format("No file manager could be started. The folder is {}", path);
}

} // namespace frontend
