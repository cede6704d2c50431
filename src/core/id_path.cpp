#include "core/id_path.h"

#include "base/files.h"

namespace core {

std::filesystem::path path_of_id(const std::filesystem::path& folder, u64 id, std::string_view extension) {
    const std::filesystem::path upper = folder / fmt::format("{:016X}{}", id, extension);
    if (base::path_exists(upper)) return upper;
    const std::filesystem::path lower = folder / fmt::format("{:016x}{}", id, extension);
    return base::path_exists(lower) ? lower : upper;
}

} // namespace core
