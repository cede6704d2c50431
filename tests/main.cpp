#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include "support/sandbox.h"

int main(int argc, char** argv) {
    // No test may reach the settings, saves or libraries of whoever runs it.
    const TempFolder home;
    const ScopedVariable data("APPDATA", base::path_to_text(home / "data"));
    const ScopedVariable cache("LOCALAPPDATA", base::path_to_text(home / "cache"));
    return doctest::Context(argc, argv).run();
}
