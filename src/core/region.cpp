/*
 * Answers questions about a console's region from one constant table, whose rows stand in the
 * order of ConsoleRegion, so that a region is also the index of its row. Lookups by region go
 * straight to the row, while those by country code or letters search for it and give an empty
 * value or 0 if there is none. Languages are bits in a set, numbered by the Language enum.
 */
#include "core/region.h"

#include <algorithm>
#include <bit>

namespace core {

namespace {

/// The console's own codes.
enum Language : u8 {
    japanese,
    english,
    french,
    german,
    italian,
    spanish,
    simplified_chinese,
    korean,
    dutch,
    portuguese,
    russian,
    traditional_chinese
};

constexpr u32 set_of(std::initializer_list<Language> languages) {
    u32 set = 0;
    for (const Language language : languages) set |= 1u << language;
    return set;
}

struct Region {
    u8 country;
    std::string_view letters;
    u32 languages;
};

constexpr u32 european = set_of({english, french, german, italian, spanish, dutch, portuguese, russian});

constexpr Region regions[] = {
    {1, "JP", set_of({japanese})},
    {49, "US", set_of({english, french, spanish, portuguese})},
    {110, "GB", european},
    {65, "AU", european},
    {160, "CN", set_of({simplified_chinese})},
    {136, "KR", set_of({korean})},
    {128, "TW", set_of({traditional_chinese})},
};

const Region& facts(ConsoleRegion region) {
    return regions[static_cast<size_t>(region)];
}

} // namespace

u8 country_code(ConsoleRegion region) {
    return facts(region).country;
}

std::string_view country_letters(u32 code) {
    const auto region = std::ranges::find(regions, code, &Region::country);
    return region != std::end(regions) ? region->letters : std::string_view{};
}

u8 country_code(std::string_view letters) {
    const auto region = std::ranges::find(regions, letters, &Region::letters);
    return region != std::end(regions) ? region->country : 0;
}

u8 language_in(ConsoleRegion region, u8 wanted) {
    const u32 spoken = facts(region).languages;
    // No set in the table is empty, so the lowest bit is a real language. America has bits 1, 2, 5
    // and 9: a wish for german, 3, gives 1, english.
    return bit(spoken, wanted) ? wanted : static_cast<u8>(std::countr_zero(spoken));
}

ConsoleRegion choose_region(u32 allowed, ConsoleRegion usual, u8 language) {
    // Drops bits that have no row, so that every region chosen from `allowed` can index the table.
    // With seven rows, 0xFFFFFFFF becomes 0x7F.
    allowed = bits(allowed, 0, std::size(regions));
    if (allowed == 0) return usual;
    const auto fits = [&](ConsoleRegion region) {
        // `language_in` gives back the wanted language only if the region speaks it, so equality
        // is the test for that.
        return bit(allowed, static_cast<u32>(region)) && language_in(region, language) == language;
    };
    if (fits(usual)) return usual;
    for (u8 code = 0; code < std::size(regions); ++code)
        if (fits(ConsoleRegion{code})) return ConsoleRegion{code};
    return ConsoleRegion{static_cast<u8>(std::countr_zero(allowed))};
}

} // namespace core
