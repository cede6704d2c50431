// Each library that the build provides, called once: that it links and works is a matter of each system's
// build.
#include <doctest/doctest.h>

// On Windows glslang makes `snprintf` a macro, which breaks JSON's header if that comes after it.
#include <nlohmann/json.hpp>

#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>
#include <imgui.h>
#include <lz4.h>
#include <misc/cpp/imgui_stdlib.h>
#include <volk.h>
#include <xbyak/xbyak.h>
extern "C" {
#include <libavcodec/avcodec.h>
}

#include "base/types.h"

TEST_CASE("the menu toolkit draws text with FreeType, and knows characters beyond 16 bits") {
    // Wide characters are a build option of Dear ImGui. With 16 bits, characters above FFFF could
    // not be represented.
    static_assert(sizeof(ImWchar) == 4);
    REQUIRE(IMGUI_CHECKVERSION());
    ImGui::CreateContext();
    ImGuiIO& io = ImGui::GetIO();
    // Without a file name the toolkit does not write its window settings to the working folder.
    io.IniFilename = nullptr;
    io.DisplaySize = {320, 240};
    // The test claims to be a renderer that can update textures, so glyphs are made on demand and
    // no font atlas has to be built before the first frame.
    io.BackendFlags |= ImGuiBackendFlags_RendererHasTextures;

    std::string text = "typed";
    for (int frame = 0; frame < 2; ++frame) {
        ImGui::NewFrame();
        ImGui::InputText("field", &text);
        ImGui::Render();
    }
    CHECK(ImGui::GetDrawData()->TotalVtxCount > 0);
    CHECK(std::string(io.Fonts->FontLoaderName) == "FreeType");
    ImGui::DestroyContext();
}

TEST_CASE("Vulkan's functions are there exactly when its loader is") {
    // A computer without a Vulkan loader passes too: what counts is that volk's result and its
    // function pointers agree.
    const bool loaded = volkInitialize() == VK_SUCCESS;
    CHECK(loaded == (vkCreateInstance != nullptr));
}

TEST_CASE("GLSL compiles to SPIR-V") {
    REQUIRE(glslang::InitializeProcess());
    std::vector<u32> words;
    {
        const char* source = "#version 450\nlayout(location = 0) out vec4 c; void main() { c = vec4(1); }";
        // The shader lives in a block of its own so that it is destroyed before FinalizeProcess
        // takes down what it was built with.
        glslang::TShader shader(EShLangFragment);
        shader.setStrings(&source, 1);
        shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_1);
        shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_3);
        REQUIRE(shader.parse(GetDefaultResources(), 450, false, EShMsgDefault));
        glslang::GlslangToSpv(*shader.getIntermediate(), words);
    }
    glslang::FinalizeProcess();
    // A SPIR-V module begins with this magic number.
    CHECK(words.at(0) == 0x07230203);
}

TEST_CASE("machine code that was just written runs") {
    Xbyak::CodeGenerator code;
    code.mov(code.eax, 42);
    code.ret();
    // An int is returned in eax, so the caller gets the 42. The call also shows that the buffer
    // may be executed.
    CHECK(code.getCode<int (*)()>()() == 42);
}

TEST_CASE("a frame of AAC decodes") {
    // An ADTS header for 48 kHz stereo, and one block of silence.
    const u8 silence[] = {0xFF, 0xF1, 0x4C, 0x80, 0x01, 0xBF, 0xFC, 0x21, 0x10, 0x04, 0x60, 0x8C, 0x1C};
    AVCodecContext* decoder = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_AAC));
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    REQUIRE(avcodec_open2(decoder, nullptr, nullptr) == 0);
    // The packet is allocated by the library, which adds the padding that decoders may read past
    // the data. The array above has none.
    REQUIRE(av_new_packet(packet, sizeof silence) == 0);
    std::ranges::copy(silence, packet->data);

    CHECK(avcodec_send_packet(decoder, packet) == 0);
    CHECK(avcodec_receive_frame(decoder, frame) == 0);
    CHECK(frame->nb_samples == 1024);
    // The decoder was opened without any parameters, so the rate must have come from the frame's
    // own header.
    CHECK(frame->sample_rate == 48000);
    // FFmpeg names its licence by how it was built, and this fails if parts under the GPL were
    // enabled.
    CHECK(std::string(avcodec_license()).starts_with("LGPL"));

    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&decoder);
}

TEST_CASE("an LZ4 block unpacks") {
    // The length is given because the block contains a null byte, at which a plain C string would
    // end.
    const std::string block("\x14x\x01\x00\x50hello", 10);
    std::string text(14, ' ');
    // The return value is the unpacked size, and a negative number would mean a damaged block.
    CHECK(LZ4_decompress_safe(block.data(), text.data(), 10, 14) == 14);
    CHECK(text == "xxxxxxxxxhello");
}

TEST_CASE("JSON parses") {
    CHECK(nlohmann::json::parse(R"({"a": [1, 2]})")["a"][1].get<int>() == 2);
}
