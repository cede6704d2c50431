// Gives a title its recompiled code: at boot, and again when a recompile has finished while it runs.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/result.h"
#include "recompiler/abi/library.h"

namespace fs {
struct ExHeader;
struct Ncch;
} // namespace fs

namespace core {

struct System;

/// The library beside the program, or the installed one. Nothing when the title is to be interpreted.
std::optional<std::filesystem::path> find_recompiled_library(const System& system, const fs::Ncch& game);

/// How many entry points and modules it has, for the log.
std::string describe_code(const contract::LoadedCode& code);

/// Tells the player that code has changed since the title was recompiled, and what helps.
void tell_changed_code(System& system);

/// The title runs on this code from now on, except for the functions that do not match its memory.
void install_code(System& system, contract::LoadedCode code);

/// From now on, the library's hints file gets the places where the title's executable is interpreted.
void record_interpreted(System& system, const std::filesystem::path& library, const fs::ExHeader& exheader);

/// Whether the title runs on its installed library, or would if it had one.
bool can_swap_library(const System& system);

/// Between two frames, replaces the title's code by the library's; the path may be that of the old one. When
/// the library itself is refused, the old code is gone too and the title is interpreted.
base::Result<void> hot_swap_library(System& system, const std::filesystem::path& path);

} // namespace core
