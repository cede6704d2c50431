// Where the build puts what tests/fixtures makes.
#pragma once

#include "base/paths.h"
#include "base/result.h"
#include "recompiler/abi/contract.h"

/// The generation that counts as up to date.
inline constexpr int newest = contract::recomp_generation;

inline std::filesystem::path puppet_program() {
    return *base::program_dir() / fmt::format("puppet{}", base::program_extension);
}

inline std::filesystem::path sample_library(int abi, int generation) {
    return *base::program_dir() / fmt::format("library_{}_{}{}", abi, generation, base::library_extension);
}

inline std::filesystem::path handmade_library() {
    return *base::program_dir() / fmt::format("handmade{}", base::library_extension);
}
