/*
 * Fills the function table through the caller's loader and stops at the first missing name, so a
 * table that is returned has no null entry.
 */
#include "display/gl/gl_functions.h"

namespace display {

base::Result<GlFunctions> load_gl_functions(GlLoader loader) {
    GlFunctions gl;
#define GL_LOAD(name)                                                                                        \
    gl.name = reinterpret_cast<decltype(gl.name)>(loader("gl" #name));                                       \
    if (!gl.name) return base::fail("the OpenGL driver has no {}", "gl" #name);
    GL_FUNCTIONS(GL_LOAD)
#undef GL_LOAD
    return gl;
}

} // namespace display
