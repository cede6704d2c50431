/*
 * Puts a failed Vulkan call into words: `result_text` turns the result into a sentence, a name or
 * a number, and the two error functions set the step in front of it. The inline `hw_step` and
 * `vk_step` call these only for results other than VK_SUCCESS, so a call that succeeds formats
 * nothing.
 */
#include "display/vulkan/step.h"

namespace display {

std::string result_text(VkResult result) {
// Writes a case and its text from one word, so that they cannot differ: SUBOPTIMAL_KHR becomes
// `case VK_SUBOPTIMAL_KHR: return "SUBOPTIMAL_KHR"`, without the VK_ prefix.
#define MORVEK_BY_NAME(name)                                                                                 \
    case VK_##name: return #name

    // Each case returns, and the default only leaves the switch, so a result without a sentence
    // goes on to the second one.
    switch (result) {
    case VK_ERROR_UNKNOWN:
        return "An unknown error has occurred, due to an implementation or application bug";
    case VK_ERROR_FRAGMENTED_POOL:
        return "A requested pool allocation has failed due to fragmentation of the pool's memory";
    case VK_ERROR_FORMAT_NOT_SUPPORTED: return "Requested format is not supported on this device";
    case VK_ERROR_TOO_MANY_OBJECTS: return "Too many objects of the type have already been created";
    case VK_ERROR_INCOMPATIBLE_DRIVER: return "Unable to find a Vulkan driver";
    case VK_ERROR_FEATURE_NOT_PRESENT: return "Requested feature is not available on this device";
    case VK_ERROR_EXTENSION_NOT_PRESENT: return "Extension specified does not exist";
    case VK_ERROR_LAYER_NOT_PRESENT: return "Layer specified does not exist";
    case VK_ERROR_MEMORY_MAP_FAILED: return "Mapping of a memory object has failed";
    case VK_ERROR_DEVICE_LOST:
        return "The logical device has been lost. See "
               "<https://registry.khronos.org/vulkan/specs/1.3-extensions/html/vkspec.html"
               "#devsandqueues-lost-device>";
    case VK_ERROR_INITIALIZATION_FAILED: return "Initialization of an object has failed";
    case VK_ERROR_OUT_OF_DEVICE_MEMORY: return "A device memory allocation has failed";
    case VK_ERROR_OUT_OF_HOST_MEMORY: return "A host memory allocation has failed";
    case VK_SUCCESS: return "Command completed successfully";
    // This and the four after it are not errors in Vulkan, but they are not VK_SUCCESS either, so
    // `hw_step` and `vk_step` report them as failures with these words.
    case VK_NOT_READY: return "A fence or query has not yet completed";
    case VK_TIMEOUT: return "A wait operation has not completed in the specified time";
    case VK_EVENT_SET: return "An event is signaled";
    case VK_EVENT_RESET: return "An event is unsignaled";
    case VK_INCOMPLETE: return "A return array was too small for the result";
    default: break;
    }
    // The others that Vulkan 1.3 and the extensions in use can answer.
    switch (result) {
        // List a value once, under one name. Vulkan has aliases, such as
        // VK_ERROR_OUT_OF_POOL_MEMORY_KHR for this one, and a second case with the same value does
        // not compile.
        MORVEK_BY_NAME(ERROR_OUT_OF_POOL_MEMORY);
        MORVEK_BY_NAME(ERROR_INVALID_EXTERNAL_HANDLE);
        MORVEK_BY_NAME(ERROR_FRAGMENTATION);
        MORVEK_BY_NAME(ERROR_INVALID_OPAQUE_CAPTURE_ADDRESS);
        MORVEK_BY_NAME(PIPELINE_COMPILE_REQUIRED);
        MORVEK_BY_NAME(ERROR_SURFACE_LOST_KHR);
        MORVEK_BY_NAME(ERROR_NATIVE_WINDOW_IN_USE_KHR);
        MORVEK_BY_NAME(SUBOPTIMAL_KHR);
        MORVEK_BY_NAME(ERROR_OUT_OF_DATE_KHR);
        MORVEK_BY_NAME(ERROR_INCOMPATIBLE_DISPLAY_KHR);
        MORVEK_BY_NAME(ERROR_VALIDATION_FAILED_EXT);
        MORVEK_BY_NAME(ERROR_INVALID_SHADER_NV);
        MORVEK_BY_NAME(ERROR_NOT_PERMITTED_KHR);
        MORVEK_BY_NAME(ERROR_FULL_SCREEN_EXCLUSIVE_MODE_LOST_EXT);
        MORVEK_BY_NAME(ERROR_COMPRESSION_EXHAUSTED_EXT);
    // A result that neither switch knows still tells something: VK_THREAD_IDLE_KHR comes out as
    // "1000268000".
    default: return std::to_string(result);
    }
#undef MORVEK_BY_NAME
}

// The step has to be a bare verb phrase. "create a fence" with VK_TIMEOUT gives "could not create
// a fence, A wait operation has not completed in the specified time".
base::Error hw_step_error(std::string_view step, VkResult result) {
    return base::fail("could not {}, {}", step, result_text(result));
}

// Keeps the result next to the text, so a caller can still tell one failure from another without
// reading the words.
base::Error vk_step_error(std::string_view step, VkResult result) {
    return {fmt::format("{}: {}", step, result_text(result)), result};
}

} // namespace display
