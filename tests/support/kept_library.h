// A system library that is unloaded leaves its globals' memory behind, and the leak checker would blame the
// test. So the library is kept.
#pragma once

#ifdef _WIN32
inline void keep_library_loaded(const char*) {}
#else
#include <dlfcn.h>

inline void keep_library_loaded(const char* name) {
    dlopen(name, RTLD_LAZY | RTLD_NODELETE);
}
#endif
