// OpenGL objects that delete themselves. Their context must be current until then.
#pragma once

#include <functional>
#include <string_view>

#include "display/gl/gl_functions.h"

namespace display {

class GlObject {
public:
    GlObject() = default;
    GlObject(GLuint object_name, std::function<void(GLuint)> deleter)
        : name(object_name), remove(std::move(deleter)) {}
    GlObject(GlObject&& other) noexcept { *this = std::move(other); }
    /// `other` takes over what this object held before, and deletes it.
    GlObject& operator=(GlObject&& other) noexcept {
        std::swap(name, other.name);
        std::swap(remove, other.remove);
        return *this;
    }
    ~GlObject() {
        if (name != 0) remove(name);
    }

    GLuint operator*() const { return name; }

private:
    GLuint name = 0;
    std::function<void(GLuint)> remove;
};

/// The sources are GLSL 3.30 without its version line.
base::Result<GlObject> gl_link_program(const GlFunctions& gl, std::string_view vertex_source,
                                       std::string_view fragment_source);

base::Result<GlObject> gl_new_vertex_array(const GlFunctions& gl);
base::Result<GlObject> gl_new_buffer(const GlFunctions& gl);

/// The texture is clamped to its edges, and stays bound.
base::Result<GlObject> gl_new_texture(const GlFunctions& gl, GLint filter);

/// Give the bound texture a size and RGBA8 pixels, or replace some of its pixels.
void gl_allocate_texture(const GlFunctions& gl, u32 width, u32 height, const u8* rgba);
void gl_update_texture(const GlFunctions& gl, u32 x, u32 y, u32 width, u32 height, const u8* rgba);

} // namespace display
