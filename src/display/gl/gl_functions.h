// The OpenGL entry points that the presenter uses, asked of the driver at run time: the program links to no
// OpenGL library.
#pragma once

#include "base/result.h"

// The prototypes only lend their types. With APIENTRY defined, the header does without <windows.h>.
#ifndef APIENTRY
#define APIENTRY
#endif
#define GL_GLEXT_PROTOTYPES
#include <GL/glcorearb.h>

namespace display {

// clang-format off
#define GL_FUNCTIONS(X) \
    X(ActiveTexture) X(AttachShader) X(BindBuffer) X(BindTexture) X(BindVertexArray) X(BlendEquation) \
    X(BlendFuncSeparate) X(BufferData) X(Clear) X(ClearColor) X(CompileShader) X(CreateProgram) \
    X(CreateShader) X(DeleteBuffers) X(DeleteProgram) X(DeleteShader) X(DeleteTextures) \
    X(DeleteVertexArrays) X(DetachShader) X(Disable) X(DrawArrays) X(DrawElements) X(Enable) \
    X(EnableVertexAttribArray) X(GenBuffers) X(GenTextures) X(GenVertexArrays) X(GetProgramInfoLog) \
    X(GetProgramiv) X(GetShaderInfoLog) X(GetShaderiv) X(GetString) X(GetUniformLocation) X(LinkProgram) \
    X(Scissor) X(ShaderSource) X(TexImage2D) X(TexParameteri) X(TexSubImage2D) X(Uniform1f) X(Uniform1i) \
    X(Uniform2f) X(UseProgram) X(VertexAttribPointer) X(Viewport)
// clang-format on

struct GlFunctions {
#define GL_MEMBER(name) decltype(&gl##name) name = nullptr;
    GL_FUNCTIONS(GL_MEMBER)
#undef GL_MEMBER
};

/// Gives null for an entry point that the driver lacks.
using GlLoader = void* (*)(const char* name);

base::Result<GlFunctions> load_gl_functions(GlLoader loader);

} // namespace display
