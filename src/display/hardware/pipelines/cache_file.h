// The driver's compiled pipelines, kept in one file for each title so that its next start need not compile
// them again. The file holds what the driver gave and nothing else. Without it the renderer is only slower,
// so its failures are logged and go no further.
#pragma once

#include <filesystem>
#include <optional>

#include "display/vulkan/owned.h"

namespace display {

/// None for a user without a cache folder. It also removes the one file that all titles once shared.
std::optional<std::filesystem::path> pipeline_cache_path(u64 program_id);

/// Empty when there is no file to use. One that has grown too large is deleted.
std::vector<u8> load_pipeline_cache(const std::filesystem::path& path);

/// The cache starts empty when the bytes are another driver's or GPU's, or when the driver refuses them.
base::Result<Owned<VkPipelineCache>> create_pipeline_cache(const Device& device, std::span<const u8> bytes);

/// Any thread may save, but only one at a time; others can make pipelines meanwhile. If it fails, the old
/// file stays whole.
void save_pipeline_cache(const Device& device, VkPipelineCache cache, const std::filesystem::path& path);

} // namespace display
