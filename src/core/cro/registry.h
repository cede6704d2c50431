// The relocatable modules that are loaded.
#pragma once

#include <string>
#include <vector>

#include "base/types.h"

struct CroModule {
    std::string name;
    u32 base = 0;
};

struct CroRegistry {
    std::vector<CroModule> loaded;
};
