// A folder of files as one input: for each file its path on a line, its bytes, and a mark.
#pragma once

#include "fuzz/target.h"

std::vector<u8> folder_as_input(std::initializer_list<std::pair<std::string_view, Input>> files);

/// Replaces what the folder holds. A file that would lie outside it, or that the system refuses, is left out.
void lay_out_folder(const std::filesystem::path& folder, Input input);
