#include "frontend/jobs/explorer.h"

#include "base/environment.h"
#include "base/log/log.h"
#include "base/process.h"
#include "base/text.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

} // namespace

void open_in_explorer(const std::filesystem::path& folder) {
    // A relative path could begin with "-" and pass for an option.
    std::error_code ignored;
    const std::string path = base::path_to_text(std::filesystem::absolute(folder, ignored).make_preferred());
    const auto launched =
        base::launch_process({.program = base::on_windows ? "explorer" : "xdg-open", .args = {path}});
    if (!launched) logger.warn("showing {}: {}", base::path_to_text(folder), launched.error());
}

} // namespace frontend
