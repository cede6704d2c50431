#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include "support/sandbox.h"

/// Vulkan's validation layer keeps its record of each presentation for good, and the desktop's bus a buffer.
/// An object of ours that is not destroyed is still found: the layer reports it.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libVkLayer_khronos_validation\nleak:libdbus-1";
}

int main(int argc, char** argv) {
    // No test may reach the settings, saves or libraries of whoever runs it.
    const TempFolder home;
    const ScopedVariable data("APPDATA", base::path_to_text(home / "data"));
    const ScopedVariable cache("LOCALAPPDATA", base::path_to_text(home / "cache"));
    return doctest::Context(argc, argv).run();
}
