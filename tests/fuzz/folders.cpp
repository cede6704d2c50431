/*
 * Turns named files into one run of bytes and back, so that a fuzzer which knows just bytes can
 * alter names, contents and marks alike; lay_out_folder takes any input, sound or not.
 */
#include "fuzz/folders.h"

#include "base/files.h"
#include "base/text.h"

namespace {

constexpr std::string_view mark = "<end>";
constexpr size_t max_files = 16;

/// Takes the separator too.
std::string_view take_until(std::string_view& text, std::string_view separator) {
    const std::string_view taken = text.substr(0, text.find(separator));
    // Without a separator all the text is taken, and min keeps the cut within it.
    text.remove_prefix(std::min(taken.size() + separator.size(), text.size()));
    return taken;
}

} // namespace

std::vector<u8> folder_as_input(std::initializer_list<std::pair<std::string_view, Input>> files) {
    std::string text;
    for (const auto& [name, bytes] : files) text += fmt::format("{}\n{}{}", name, base::text_of(bytes), mark);
    return {text.begin(), text.end()};
}

void lay_out_folder(const std::filesystem::path& folder, Input input) {
    (void)base::remove_tree(folder);
    std::string_view rest = base::text_of(input);
    for (size_t files = 0; files < max_files && !rest.empty(); ++files) {
        std::string_view file = take_until(rest, mark);
        const std::string_view name = take_until(file, "\n");
        const std::filesystem::path relative = base::text_to_path(name);
        // A skipped file still counts towards max_files. Two dots anywhere in the name are enough
        // to refuse it, as in a..b.
        if (relative.has_root_path() || name.find("..") != name.npos) continue;
        if (base::create_folders((folder / relative).parent_path()))
            (void)base::write_file(folder / relative, file);
    }
}
