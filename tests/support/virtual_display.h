// An X server of the test's own, on which real windows open and from which their pixels can be read. The
// Windows build uses the desktop that it has, and cannot read it.
#pragma once

#include "base/child.h"
#include "base/file_map.h"
#include "support/sandbox.h"
#include "support/screen_pictures.h"

class VirtualDisplay {
public:
    static constexpr u32 width = 1280, height = 1024;

    VirtualDisplay();

    /// What is shown now, counted from the top left corner.
    Rgb at(u32 x, u32 y) const;

private:
    TempFolder folder;
    std::optional<base::Child> server;
    std::optional<base::FileMap> dump;
    std::optional<ScopedVariable> display, driver;
};
