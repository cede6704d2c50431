// Compiles the GLSL that a title's programs are translated to. Our own shaders are compiled in the build. Any
// thread may do this, and several at once.
#pragma once

#include <span>
#include <vector>

#include "display/vulkan/owned.h"

namespace display {

/// SPIR-V 1.0 with the entry point "main", from a vertex shader's text that has its #version line. The error
/// is the compiler's diagnostics, in which the text is called `name`. It never throws.
base::Result<std::vector<u32>> compile_glsl(std::string_view source, std::string_view name);

[[nodiscard]] inline VkResult create_shader_module(Owned<VkShaderModule>& module, const Device& device,
                                                   std::span<const u32> words) {
    return module.create(device, {.sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
                                  .codeSize = words.size_bytes(),
                                  .pCode = words.data()});
}

} // namespace display
