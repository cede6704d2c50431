/*
 * Holds the list of fuzz targets and what they share: a check that throws, a test for plain text,
 * and ways to make seeds.
 */
#include "fuzz/target.h"

#include <stdexcept>

#include "base/files.h"
#include "support/sandbox.h"

std::map<std::string, std::unique_ptr<FuzzTarget> (*)()>& fuzz_targets() {
    // Listed objects in other files add to this while statics are set up, in no fixed order
    // between files; inside the function it exists from the first use.
    static std::map<std::string, std::unique_ptr<FuzzTarget> (*)()> targets;
    return targets;
}

std::vector<std::filesystem::path> findings_of(std::string_view name) {
    // A target without a folder has no findings, which is no error.
    return base::list_folder(source_file("tests/fuzz/findings") / name).value_or({});
}

void promised(bool holds, const char* promise) {
    if (!holds) throw std::logic_error(fmt::format("broken promise: {}", promise));
}

bool is_one_clean_line(std::string_view text) {
    const auto is_control = [](char32_t one) { return one < 0x20 || (one >= 0x7F && one < 0xA0); };
    // The UTF-8 check comes first, so broken bytes never reach to_code_points.
    return base::is_utf8(text) && std::ranges::none_of(base::to_code_points(text), is_control);
}

Seeds seeds_of_texts(std::initializer_list<std::string_view> texts) {
    Seeds seeds;
    for (const std::string_view text : texts) seeds.emplace_back(text.begin(), text.end());
    return seeds;
}

Seeds seeds_of_titles(std::initializer_list<std::string_view> names) {
    Seeds seeds;
    for (const std::string_view name : names) seeds.push_back(*base::read_file(title_file(name)));
    return seeds;
}
