// Hands the same bytes to every reader of src/fs and uses what they give as their callers would. Shared by
// the fuzzer (tests/fuzz) and by the test that replays its hard cases.
#pragma once

#include <filesystem>
#include <span>

#include "base/types.h"

/// Fills an empty folder with a mod for the RomFS of titles/packaged.
void make_mod_to_read_with(const std::filesystem::path& mod_folder);

/// Throws `std::logic_error` when a reader breaks a promise that its callers rely on.
void read_everything(std::span<const u8> bytes, const std::filesystem::path& mod_folder);
