/*
 * Loads a title's pipeline cache from disk, hands it to the driver and writes it back. The program
 * id gives the path, and the bytes read there go to `create_pipeline_cache`, which compares their
 * header with the device before the driver sees them. A file that is absent, too large or from
 * another device leads to an empty cache, and a failed save is logged and given up.
 */
#include "display/hardware/pipelines/cache_file.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"
#include "display/hardware/log.h"
#include "display/hardware/pipelines/log.h"
#include "display/vulkan/step.h"

namespace display {

namespace {

constexpr u64 max_cache_bytes = 64 << 20;

void remove_shared_cache(const std::filesystem::path& path) {
    if (!base::path_exists(path)) return;
    if (const auto removed = base::remove_tree(path))
        hardware_log.info("removed {:?}, each game keeps its own pipelines now", base::path_to_text(path));
    else
        hardware_log.warn("could not remove {:?}, {}", base::path_to_text(path), removed.error());
}

/// Drivers crash on foreign data more readily than they refuse it.
bool was_written_by(const Device& device, std::span<const u8> bytes) {
    if (bytes.size() < sizeof(VkPipelineCacheHeaderVersionOne)) return false;
    base::ByteReader header(bytes);
    const u32 length = header.read<u32>();
    // The reads follow the order of the header: length, version, vendor, device, UUID. `&&` keeps
    // them in that order and stops at the first mismatch.
    return length >= sizeof(VkPipelineCacheHeaderVersionOne) && length <= bytes.size() &&
           header.read<u32>() == VK_PIPELINE_CACHE_HEADER_VERSION_ONE &&
           header.read<u32>() == device.properties.vendorID &&
           header.read<u32>() == device.properties.deviceID &&
           std::ranges::equal(header.take(VK_UUID_SIZE), device.properties.pipelineCacheUUID);
}

base::Result<std::vector<u8>, VkResult> cache_bytes(const Device& device, VkPipelineCache cache) {
    std::vector<u8> bytes;
    VkResult result = VK_INCOMPLETE;
    // The cache may grow between the two calls.
    while (result == VK_INCOMPLETE) {
        size_t size = 0;
        result = device.vk.vkGetPipelineCacheData(device.handle, cache, &size, nullptr);
        if (result != VK_SUCCESS) break;
        // The first call gives only the size. If the cache has outgrown it by the second, that
        // call returns VK_INCOMPLETE and both are repeated. The resize afterwards cuts the buffer
        // to what was really written.
        bytes.resize(size);
        result = device.vk.vkGetPipelineCacheData(device.handle, cache, &size, bytes.data());
        bytes.resize(size);
    }
    if (result != VK_SUCCESS) return result;
    return bytes;
}

// The rename comes last, so `path` keeps its old file until the new one is fully written. Both
// names should lie in the same folder, since a rename may not work across file systems.
base::Result<void> write_through(const std::filesystem::path& temporary, const std::filesystem::path& path,
                                 std::span<const u8> bytes) {
    TRY(base::create_folders(path.parent_path()));
    TRY(base::write_file_durably(temporary, bytes));
    return base::rename_file(temporary, path);
}

} // namespace

std::optional<std::filesystem::path> pipeline_cache_path(u64 program_id) {
    const auto folder = base::user_cache_dir("morvek");
    if (!folder) return std::nullopt;
    // Runs on each call, but does nothing once the shared file is gone.
    remove_shared_cache(*folder / "pipelines.bin");
    return *folder / "pipelines" / fmt::format("{:016X}.bin", program_id);
}

std::vector<u8> load_pipeline_cache(const std::filesystem::path& path) {
    const auto size = base::size_of_file(path);
    if (!size) return {};
    if (*size <= max_cache_bytes) return base::read_file(path).value_or({});

    hardware_log.info("the {} MB of pipelines in {} are compiled again", *size >> 20,
                      base::path_to_text(path));
    // Deleted here, or the next load would turn it down again if no save had replaced it.
    std::ignore = base::remove_tree(path);
    return {};
}

base::Result<Owned<VkPipelineCache>> create_pipeline_cache(const Device& device, std::span<const u8> bytes) {
    Owned<VkPipelineCache> cache;
    const auto create = [&](std::span<const u8> initial) {
        return cache.create(device, {.sType = VK_STRUCTURE_TYPE_PIPELINE_CACHE_CREATE_INFO,
                                     .initialDataSize = initial.size(),
                                     .pInitialData = initial.data()});
    };
    // A driver may still refuse data whose header fits, so an empty cache is tried next. Only when
    // that fails too does the caller get an error.
    if (!was_written_by(device, bytes) || create(bytes) != VK_SUCCESS)
        TRY(hw_step("create a pipeline cache", create({})));
    return cache;
}

void save_pipeline_cache(const Device& device, VkPipelineCache cache, const std::filesystem::path& path) {
    const auto bytes = cache_bytes(device, cache);
    if (!bytes) return hardware_log.warn("could not read the pipeline cache, {}", result_text(bytes.error()));

    // The same title may be playing in another morvek.
    const auto temporary =
        std::filesystem::path(path).replace_extension(fmt::format("{}.partial", base::own_process_id()));
    if (const auto saved = write_through(temporary, path, *bytes); !saved) {
        hardware_log.warn("could not save the pipeline cache to {}, {}", base::path_to_text(path),
                          saved.error());
        // The name holds this process's id, so a later run might never overwrite a leftover.
        std::ignore = base::remove_tree(temporary);
        return;
    }
    pipelines_log.debug("kept {} KB of pipelines in {}", bytes->size() >> 10, base::path_to_text(path));
}

} // namespace display
