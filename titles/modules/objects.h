#pragma once

#include "romfs.h"

/// Loads the module with objects, has them made and destroyed, and lets it go.
void use_objects(const RomFs* romfs);
