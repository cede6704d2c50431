/*
 * Builds shader programs, vertex arrays, buffers and textures, and hands each out as a `GlObject`,
 * so an early return on failure deletes what was already made. The texture functions act on
 * whichever texture is bound: a new one stays bound, must be allocated next, and can then be
 * updated in part.
 */
#include "display/gl/gl_objects.h"

#include <array>

namespace display {

namespace {

// The buffer starts zeroed, so the text is terminated even if the driver writes nothing. Shader
// and program logs share one signature, so either reader fits.
std::string info_log(PFNGLGETSHADERINFOLOGPROC read, GLuint object) {
    std::array<char, 4096> text{};
    read(object, text.size(), nullptr, text.data());
    return text.data();
}

base::Result<GlObject> compile_shader(const GlFunctions& gl, GLenum stage, std::string_view source) {
    GlObject shader(gl.CreateShader(stage), gl.DeleteShader);
    if (*shader == 0) return base::fail("Unable to create Shader object");

    // GLSL wants the version line before any other code. The copy also ends in a zero, which the
    // null length array below relies on.
    const std::string text = fmt::format("#version 330 core\n{}", source);
    const char* const pieces = text.c_str();
    gl.ShaderSource(*shader, 1, &pieces, nullptr);
    gl.CompileShader(*shader);
    GLint compiled = GL_FALSE;
    gl.GetShaderiv(*shader, GL_COMPILE_STATUS, &compiled);
    if (compiled != GL_TRUE)
        return base::fail("shader failed to compile: {}", info_log(gl.GetShaderInfoLog, *shader));
    return shader;
}

// Buffers, textures and vertex arrays are made and deleted through functions of the same
// signature, so one helper serves all three.
base::Result<GlObject> generate(PFNGLGENBUFFERSPROC make, PFNGLDELETEBUFFERSPROC remove,
                                std::string_view kind) {
    GLuint name = 0;
    make(1, &name);
    if (name == 0) return base::fail("Unable to create {} object", kind);
    // The deleter holds its own copy of the function pointer, so the object does not need the
    // `GlFunctions` table to outlive it.
    return GlObject(name, [remove](GLuint object) { remove(1, &object); });
}

} // namespace

base::Result<GlObject> gl_link_program(const GlFunctions& gl, std::string_view vertex_source,
                                       std::string_view fragment_source) {
    GlObject program(gl.CreateProgram(), gl.DeleteProgram);
    if (*program == 0) return base::fail("Unable to create Program object");
    const auto vertex = compile_shader(gl, GL_VERTEX_SHADER, vertex_source);
    TRY(vertex);
    const auto fragment = compile_shader(gl, GL_FRAGMENT_SHADER, fragment_source);
    TRY(fragment);

    for (const GLuint shader : {**vertex, **fragment}) gl.AttachShader(*program, shader);
    gl.LinkProgram(*program);
    // OpenGL keeps a deleted shader alive while it is attached; detaching lets both go when this
    // function returns.
    for (const GLuint shader : {**vertex, **fragment}) gl.DetachShader(*program, shader);
    GLint linked = GL_FALSE;
    gl.GetProgramiv(*program, GL_LINK_STATUS, &linked);
    if (linked != GL_TRUE)
        return base::fail("program failed to link: {}", info_log(gl.GetProgramInfoLog, *program));
    return program;
}

base::Result<GlObject> gl_new_vertex_array(const GlFunctions& gl) {
    return generate(gl.GenVertexArrays, gl.DeleteVertexArrays, "VertexArray");
}

base::Result<GlObject> gl_new_buffer(const GlFunctions& gl) {
    return generate(gl.GenBuffers, gl.DeleteBuffers, "Buffer");
}

base::Result<GlObject> gl_new_texture(const GlFunctions& gl, GLint filter) {
    auto texture = generate(gl.GenTextures, gl.DeleteTextures, "Texture");
    TRY(texture);
    gl.BindTexture(GL_TEXTURE_2D, **texture);
    // The default minifying filter reads mipmaps, but `gl_allocate_texture` fills only level 0.
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    return texture;
}

// With null for `rgba` and no unpack buffer bound, the texture gets its size but undefined pixels.
void gl_allocate_texture(const GlFunctions& gl, u32 width, u32 height, const u8* rgba) {
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
}

// The rectangle must lie inside the allocated size, or OpenGL reports an error and changes
// nothing.
void gl_update_texture(const GlFunctions& gl, u32 x, u32 y, u32 width, u32 height, const u8* rgba) {
    gl.TexSubImage2D(GL_TEXTURE_2D, 0, x, y, width, height, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
}

} // namespace display
