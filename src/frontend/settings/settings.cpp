/*
 * Compares, merges and resolves settings as plain values, with no state of its own and no access
 * to the disk. Merging and overriding go through the visitors for_each_field and
 * for_each_override, so they reach just the fields that those visit. A save uses put_changes to
 * lay this program's changes over what the file holds by then.
 */
#include "frontend/settings/settings.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include <fmt/format.h>

#include "base/text.h"
#include "frontend/settings/fields.h"

namespace frontend {

namespace {

// Leaves onto alone unless the field differs between before and now. The unnamed parameters
// swallow what else the visitors pass, such as the general field that for_each_override gives
// last.
struct PutChange {
    template <class T> void operator()(auto, const T& before, const T& now, T& onto, auto...) const {
        if (now != before) onto = now;
    }
};

template <class T>
void put_changed_entries(const std::map<std::string, T>& before, const std::map<std::string, T>& now,
                         std::map<std::string, T>& onto, auto put_changes) {
    // Only what before had can count as removed. With before {A, B}, now {A, C} and onto {A, B,
    // D}, B goes, C comes and D stays.
    for (const auto& [key, value] : before)
        if (!now.contains(key)) onto.erase(key);
    for (const auto& [key, value] : now) {
        const auto old = before.find(key);
        if (old == before.end())
            onto[key] = value;
        else if (old->second != value)
            put_changes(old->second, value, onto[key]);
    }
}

} // namespace

void put_changes(const Settings& before, const Settings& now, Settings& onto) {
    constexpr PutChange put;
    for_each_field(put, before, now, onto);
    for_each_field(put, before.keys, now.keys, onto.keys);
    for_each_field(put, before.pad, now.pad, onto.pad);
    put_changed_entries(before.enhancements, now.enhancements, onto.enhancements,
                        [](const auto&, const auto& names, auto& into) { into = names; });
    put_changed_entries(
        before.per_game, now.per_game, onto.per_game,
        [&](const auto& old, const auto& game, auto& into) { for_each_override(put, old, game, into); });
}

bool same_settings(const Settings& a, const Settings& b) {
    const auto comparable = [](Settings settings) {
        // Puts 0 in the float's place, so that == on the rest of the copy meets no NaN. This must
        // happen before the copy is moved into the pair.
        const auto take_bits = [](f32& number) { return std::bit_cast<u32>(std::exchange(number, 0)); };
        const std::array numbers{take_bits(settings.volume), take_bits(settings.background_opacity)};
        return std::pair(numbers, std::move(settings));
    };
    return a == b || comparable(a) == comparable(b);
}

std::string title_key(u64 program_id) {
    return fmt::format("{:016X}", program_id);
}

bool has_game_settings(const Settings& settings, u64 program_id) {
    return settings.per_game.contains(title_key(program_id));
}

Settings effective_game_settings(const Settings& settings, std::optional<u64> program_id) {
    Settings effective = settings;
    if (!program_id || !has_game_settings(settings, *program_id)) return effective;
    const auto put_over = [&](auto, const auto& own, auto general) {
        if (own) effective.*general = *own;
    };
    for_each_override(put_over, settings.per_game.at(title_key(*program_id)));
    return effective;
}

void switch_enhancement(Settings& settings, u64 program_id, const std::string& name, bool on) {
    auto& names = settings.enhancements[title_key(program_id)];
    // Erasing first keeps a name from standing twice, and moves one that is switched on again to
    // the end: a, b becomes b, a.
    std::erase(names, name);
    if (on) names.push_back(name);
}

f32 volume_in_force(const Settings& settings) {
    if (settings.mute) return 0;
    // std::clamp would let a NaN through, so what is not finite gets the default of 1 first. 1.7
    // gives 1, and -0.5 gives 0.
    return std::isfinite(settings.volume) ? std::clamp(settings.volume, 0.0f, 1.0f) : Settings{}.volume;
}

f32 slider_in_force(const Settings& settings) {
    constexpr u32 full_depth = 100;
    if (settings.stereo == display::Stereo::off) return 0;
    return static_cast<f32>(std::min(settings.depth_3d, full_depth)) / full_depth;
}

std::string player_name(const Settings& settings) {
    const std::string name = cut_nickname(settings.nickname);
    return name.empty() ? "Player" : name;
}

std::string cut_nickname(std::string_view nickname) {
    constexpr size_t max_nickname_length = 10;
    // Cuts by code points and not by bytes, so no character is split. Trimming comes first, so
    // leading spaces don't use up the ten.
    return base::to_utf8(base::to_code_points(base::trim(nickname)).substr(0, max_nickname_length));
}

} // namespace frontend
