/*
 * Takes one GLSL vertex shader through glslang in three stages: parse, link and translation to
 * SPIR-V words. The first stage that fails ends the work, and its log becomes the error.
 * `compile_glsl` wraps it all, so an exception turns into an error as well.
 */
#include "display/vulkan/spirv.h"

#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>

namespace display {

namespace {

/// Keeps glslang's tables of built-in names, which take longer to make than most shaders to compile.
struct GlslangProcess {
    GlslangProcess() { glslang::InitializeProcess(); }
    ~GlslangProcess() { glslang::FinalizeProcess(); }
};

// Cuts the blanks and newlines off the end of a log. For a text of nothing else,
// `find_last_not_of` gives npos, and npos + 1 wraps to 0, so all of it goes.
base::Error diagnostics(std::string text) {
    text.erase(text.find_last_not_of(" \n") + 1);
    return {std::move(text)};
}

base::Result<std::vector<u32>> compile(std::string_view source, const std::string& name) {
    // Made by the first call. Threads that arrive meanwhile wait for it, as the language promises
    // for a local static.
    static const GlslangProcess process;
    constexpr auto rules = static_cast<EShMessages>(EShMsgSpvRules | EShMsgVulkanRules);
    constexpr int vulkan_dialect = 100, default_version = 450;
    constexpr EShLanguage language = EShLangVertex;

    // The view need not end in a zero, so its length goes along; the name has no length and must
    // be a real C string.
    const char *const text = source.data(), *const text_name = name.c_str();
    const int length = static_cast<int>(source.size());
    glslang::TShader shader(language);
    shader.setStringsWithLengthsAndNames(&text, &length, &text_name, 1);
    shader.setEnvInput(glslang::EShSourceGlsl, language, glslang::EShClientVulkan, vulkan_dialect);
    shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_0);
    shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_0);
    if (!shader.parse(GetDefaultResources(), default_version, false, rules))
        return diagnostics(shader.getInfoLog());

    // Declared after the shader so that it is destroyed first: the program keeps a pointer to it.
    glslang::TProgram program;
    program.addShader(&shader);
    // Link messages do not belong to a line of the text, so the name is put in front here.
    if (!program.link(rules)) return diagnostics(fmt::format("{}: {}", name, program.getInfoLog()));

    std::vector<u32> words;
    spv::SpvBuildLogger problems;
    glslang::GlslangToSpv(*program.getIntermediate(language), words, &problems);
    // The translation returns no status. Its log decides, and a mere warning in it fails the
    // compile too.
    if (std::string said = problems.getAllMessages(); !said.empty()) return diagnostics(std::move(said));
    return words;
}

} // namespace

base::Result<std::vector<u32>> compile_glsl(std::string_view source, std::string_view name) {
    try {
        return compile(source, std::string(name));
    } catch (...) {
        return base::fail("glslang threw");
    }
}

} // namespace display
