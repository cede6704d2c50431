// Whole files on the SD card, which is how a test hands a title its work and gets the results. Both calls
// break when they fail.
#pragma once

#include "runtime.h"

/// The contents, in fresh linear memory.
void* sd_load(const char* path, u32* size);

void sd_save(const char* path, const void* contents, u32 size);
