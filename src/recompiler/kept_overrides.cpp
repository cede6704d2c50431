#include "recompiler/kept_overrides.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/text.h"
#include "recompiler/abi/library.h"

namespace recompiler {
namespace {

using std::filesystem::path;

constexpr std::string_view replaced_code_name = "replaced.txt";

const contract::Origins* origins_of(const contract::LoadedCode& code, const OverrideSpec& spec) {
    if (!code.origins || !spec.module || *spec.module == executable_name) return code.origins;
    const auto module = std::ranges::find(
        code.modules, *spec.module, [](const contract::Module& each) { return std::string(each.name); });
    return module == code.modules.end() ? nullptr : code.origins + 1 + (module - code.modules.begin());
}

/// A line for each piece of the code: its module, start, end and digest.
std::string replaced_code(const contract::LoadedCode& code, const OverrideSpec& spec) {
    std::string lines;
    const contract::Origins* origins = origins_of(code, spec);
    if (!origins) return lines;
    for (const contract::Origin& function : std::span(origins->functions, origins->count)) {
        if (function.start != (spec.address & ~1u)) continue;
        for (const contract::Run& run : std::span(origins->runs + function.first, function.count))
            for (const contract::Piece& piece :
                 std::span(origins->pieces + run.first, origins->pieces + run.end))
                lines += fmt::format("{} {:08X} {:08X} {:016X}\n",
                                     spec.module.value_or(std::string(executable_name)), piece.start,
                                     piece.end, piece.hash);
    }
    return lines;
}

bool is_unchanged(const GuestImage& image, std::string_view line) {
    const std::vector<std::string_view> words = base::split(line, ' ');
    if (words.size() != 4) return false;
    const auto module = std::ranges::find(image, words[0], &NamedModule::name);
    const auto start = base::parse_integer<u32>(words[1], 16), end = base::parse_integer<u32>(words[2], 16);
    if (module == image.end() || !start || !end) return false;
    const GuestModule& code = module->module;
    const auto bytes = base::slice(code.code, *start - code.code_base, *end - *start);
    return bytes && base::fnv1a(*bytes) == base::parse_integer<u64>(words[3], 16);
}

} // namespace

path kept_overrides(const path& library) {
    return path(library).replace_extension("overrides");
}

base::Result<void> keep_overrides(const path& installed, const path& built,
                                  std::span<const OverrideFile> files) {
    const path folder = kept_overrides(installed), fresh = path(folder) += ".new";
    if (files.empty()) return base::remove_tree(folder);
    const base::Result<contract::LoadedCode> code = contract::open_library(built);
    TRY(code);

    TRY(base::remove_tree(fresh));
    TRY(base::create_folders(fresh));
    std::string replaced;
    for (const OverrideFile& file : files) {
        TRY(base::write_file(fresh / file.path.filename(), file.text));
        for (const OverrideSpec& spec : file.overrides) replaced += replaced_code(*code, spec);
    }
    TRY(base::write_file(fresh / replaced_code_name, replaced));
    TRY(base::remove_tree(folder));
    return base::rename_file(fresh, folder);
}

bool overrides_still_fit(const path& folder, const GuestImage& image) {
    const base::Result<std::string> replaced = base::read_text_file(folder / replaced_code_name);
    return replaced && std::ranges::all_of(base::split_lines(*replaced),
                                           [&](std::string_view line) { return is_unchanged(image, line); });
}

} // namespace recompiler
