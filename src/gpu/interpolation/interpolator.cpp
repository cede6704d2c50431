#include "gpu/interpolation/interpolator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>

#include "gpu/shader/uniform_use.h"

namespace gpu {

namespace {

/// There is a limit because a title that goes on drawing while its top screen stays the same never ends a
/// picture.
constexpr u32 max_recorded_draws = 16384;
constexpr size_t max_known_programs = 4096;

/// If there are more than twice this many like draws, only this many on either side are searched for a match.
constexpr size_t search_reach = 16;
/// Titles mostly draw things in the same order. So the draw at the same place in that order is taken for the
/// match even if it is up to this many times farther away than another.
constexpr f32 trust_in_order = 4;
/// A draw is new if it is farther from its best match than this share of the way between the match and its
/// neighbor. For a match that was not moving steadily, `find_match` has other rules.
constexpr f32 max_share_of_way = 0.7f;
constexpr u8 mark_of_a_jump = 4;

u64 draw_key(const Registers& registers, const ShaderUnit& vertex_unit, const ShaderUnit* geometry_unit) {
    constexpr u64 seed = 0xC6EF372FE94F82B3, factor = 0x517CC1B727220A95;
    u64 key = (seed ^ program_identity(vertex_unit)) * factor;
    const auto mix = [&](u64 value) { key = (std::rotl(key, 5) ^ value) * factor; };
    mix(vertex_unit.entry_point);
    if (geometry_unit) {
        mix(1);
        mix(program_identity(*geometry_unit));
        mix(geometry_unit->entry_point);
    }
    for (u32 id = reg::attribute_base; id <= reg::vertex_count; ++id) mix(registers[id]);
    for (const u32 id : {reg::first_vertex, reg::primitive_config, reg::geometry_stage,
                         reg::color_buffer_address, reg::depth_buffer_address, reg::texture0_address})
        mix(registers[id]);
    return key;
}

UniformRoles find_roles(const ShaderUnit& unit, u16 position_outputs, u16 other_outputs) {
    UniformRoles roles;
    auto moving = std::bitset<float_uniform_count>().set();
    if (unit.program_info) {
        const auto position =
            uniforms_feeding_outputs(*unit.program_info, unit.entry_point, position_outputs);
        const auto other = uniforms_feeding_outputs(*unit.program_info, unit.entry_point, other_outputs);
        moving = position.direct | (position.relative & ~other.direct);
        roles.index_like = position.relative & other.relative & ~(position.direct | other.direct);
    }
    for (u8 index = 0; index < float_uniform_count; ++index) {
        if (moving[index]) roles.moving.push_back(index);
    }
    return roles;
}

const UniformRoles& uniform_roles(FrameInterpolator& interpolator, const Registers& registers,
                                  const ShaderUnit& unit) {
    constexpr size_t position_components = 4;
    const OutputMapTable& outputs = output_map_table(interpolator.output_maps, registers);
    u16 position = 0, other = 0;
    for (size_t slot = 0; slot < outputs.size(); ++slot) {
        if (outputs[slot] >= 0) (slot < position_components ? position : other) |= 1 << outputs[slot] / 4;
    }

    if (interpolator.roles.size() > max_known_programs) interpolator.roles.clear();
    const auto [known, fresh] =
        interpolator.roles.try_emplace({program_identity(unit), unit.entry_point, position, other});
    if (fresh) known->second = find_roles(unit, position, other);
    return known->second;
}

f32 distance(const FloatUniforms& a, const FloatUniforms& b, const UniformRoles& roles) {
    f32 sum = 0;
    for (const u8 index : roles.moving) {
        const auto apart = [&](size_t k) { return std::abs(a[index][k] - b[index][k]); };
        sum += apart(0) + apart(1) + apart(2) + apart(3);
    }
    return std::isnan(sum) ? std::numeric_limits<f32>::infinity() : sum;
}

/// The distance from a draw to its neighbor in the record: the nearer of the draws before and after it. One
/// at the same position does not count.
f32 way_to_neighbor(const DrawRecord& record, size_t index, const UniformRoles& roles) {
    f32 way = std::numeric_limits<f32>::infinity();
    for (const size_t other : {index - 1, index + 1}) {
        const f32 apart =
            other < record.size() ? distance(record[index].uniforms, record[other].uniforms, roles) : 0;
        if (apart > 0) way = std::min(way, apart);
    }
    return way;
}

/// `place`, moved by the step from `from` to `to`.
FloatUniforms moved(const FloatUniforms& place, const FloatUniforms& from, const FloatUniforms& to) {
    FloatUniforms result;
    for (size_t index = 0; index < float_uniform_count; ++index) {
        for (size_t k = 0; k < 4; ++k) result[index][k] = place[index][k] + (to[index][k] - from[index][k]);
    }
    return result;
}

/// Whether the draw is the next in a row of like things: then another one lies as far behind its best match
/// as the draw lies ahead. `off` is the distance from the draw to that match, and `way` that from the match
/// to its neighbor.
bool continues_row(const DrawRecord& record, size_t best, const FloatUniforms& uniforms, f32 off, f32 way,
                   const UniformRoles& roles) {
    const FloatUniforms& end = record[best].uniforms;
    const FloatUniforms last_but_one = moved(end, uniforms, end);
    // The one behind need not be the match's neighbor in the record. Things are often drawn in pairs, such as
    // text and its shadow. A map is drawn row by row, so the next tile of a column comes much later. Text is
    // not searched that far: its lines are farther apart than its letters.
    const size_t reach = record.size() > 2 * search_reach && off < 2 * way ? search_reach : 2;
    for (size_t step = 1; step <= reach; ++step) {
        const f32 share = step > 2 ? max_share_of_way / 2 : max_share_of_way;
        for (const size_t other : {best - step, best + step}) {
            if (other < record.size() && distance(record[other].uniforms, last_but_one, roles) < share * off)
                return true;
        }
    }
    return false;
}

/// Whether nobody can tell where the draw goes next: it stood still, jumped, or did not move on as before.
bool may_go_anywhere(const DrawOccurrence& draw, const UniformRoles& roles) {
    return draw.is_erratic || draw.mark == mark_of_a_jump ||
           distance(draw.expected, draw.uniforms, roles) == 0;
}

/// Finds the draw of the picture before that has become `now`: the one that would be nearest to it if each
/// had moved on as before. Their old positions alone would mislead: in a row of like things that moves fast,
/// the nearest is the wrong one. Null if `now` is new; then it is expected to move like the others.
DrawOccurrence* find_match(DrawRecord& before, size_t place, DrawOccurrence& now, const UniformRoles& roles) {
    const FloatUniforms& uniforms = now.uniforms;
    const bool has_twin = place < before.size() && !before[place].used;
    // If it is exactly where it was, it has stopped.
    if (has_twin && distance(before[place].uniforms, uniforms, roles) == 0) return &before[place];

    size_t best = before.size();
    f32 best_distance = std::numeric_limits<f32>::infinity();
    const auto consider = [&](size_t index, f32 trust) {
        if (before[index].used) return;
        const DrawOccurrence& draw = before[index];
        f32 apart = distance(draw.expected, uniforms, roles) / trust;
        if (draw.is_erratic || draw.mark == mark_of_a_jump)
            apart = std::min(apart, distance(draw.uniforms, uniforms, roles) / trust);
        if (best < before.size() && apart >= best_distance) return;
        best = index;
        best_distance = apart;
    };

    if (has_twin) consider(place, trust_in_order);
    const bool many = before.size() > 2 * search_reach;
    const size_t first = many ? place - std::min(place, search_reach) : 0;
    const size_t end = many ? std::min(place + search_reach, before.size()) : before.size();
    for (size_t index = first; index < end && best_distance > 0; ++index) {
        if (index != place) consider(index, 1);
    }
    const DrawOccurrence& in_its_place = before[std::min(place, before.size() - 1)];
    const bool is_any_free = best < before.size();
    if (is_any_free) {
        const f32 off = best == place ? best_distance * trust_in_order : best_distance;
        if (off == 0) return &before[best];
        const f32 way = way_to_neighbor(before, best, roles);
        // Things that all start to move at the same time are as far from their match as new ones, but mostly
        // keep their place in the order.
        const bool is_start = distance(in_its_place.expected, in_its_place.uniforms, roles) == 0;
        const bool is_new = may_go_anywhere(before[best], roles)
                                ? (is_start && best != place && off > way) ||
                                      continues_row(before, best, uniforms, off, way, roles)
                                : off > max_share_of_way * way;
        if (!is_new) return &before[best];
    }

    const DrawOccurrence& like =
        is_any_free && may_go_anywhere(in_its_place, roles) ? before[best] : in_its_place;
    if (like.mark != mark_of_a_jump) now.expected = moved(uniforms, like.uniforms, like.expected);
    return nullptr;
}

bool looks_like_index(f32 value) {
    const f32 steps = value * 64;
    return steps - std::trunc(steps) == 0;
}

/// Steady motion is no jump, however fast it is.
bool is_jump(f32 from, f32 to, f32 expected) {
    const f32 surprise = std::abs(to - expected);
    return surprise > 0.5f && surprise > 0.25f * std::max(std::abs(from), std::abs(to));
}

enum class Motion : u8 { none, smooth, jump };

Motion blend(const DrawOccurrence& before, const FloatUniforms& now, const UniformRoles& roles,
             FloatUniforms& blended) {
    Motion whole = Motion::none;
    for (const u8 index : roles.moving) {
        Vec4 half_way = now[index];
        Motion motion = Motion::none;
        for (size_t k = 0; k < half_way.size(); ++k) {
            const f32 from = before.uniforms[index][k], to = now[index][k];
            if (from == to || (roles.index_like[index] && looks_like_index(from) && looks_like_index(to)))
                continue;
            motion = std::max(motion,
                              is_jump(from, to, before.expected[index][k]) ? Motion::jump : Motion::smooth);
            half_way[k] = from + (to - from) * 0.5f;
        }
        if (motion == Motion::jump && !roles.index_like[index]) return Motion::jump;
        if (motion != Motion::smooth) continue;
        if (std::exchange(whole, Motion::smooth) == Motion::none) blended = now;
        blended[index] = half_way;
    }
    return whole;
}

} // namespace

FloatUniforms* interpolate_draw_uniforms(FrameInterpolator& interpolator, const Registers& registers,
                                         const ShaderUnit& vertex_unit, const ShaderUnit* geometry_unit,
                                         bool wanted) {
    InterpolationReport& counters = interpolator.counters;
    if (++counters.draws > max_recorded_draws) return nullptr;
    const u64 key = draw_key(registers, vertex_unit, geometry_unit);
    DrawRecord& record = interpolator.current[key];
    const size_t place = record.size();
    DrawOccurrence& now = record.emplace_back();
    now.uniforms = now.expected = vertex_unit.float_uniforms;

    const auto earlier = interpolator.previous.find(key);
    if (!wanted || earlier == interpolator.previous.end() || earlier->second.empty()) return nullptr;
    if (geometry_unit) {
        counters.matched += place < earlier->second.size();
        return nullptr;
    }

    const UniformRoles& roles = uniform_roles(interpolator, registers, vertex_unit);
    DrawRecord& candidates = earlier->second;
    DrawOccurrence* const before = find_match(candidates, place, now, roles);
    if (!before) return nullptr;
    before->used = true;
    now.mark = before->mark - (before->mark > 0);
    now.expected = moved(now.uniforms, before->uniforms, now.uniforms);
    now.is_erratic =
        2 * distance(before->expected, now.uniforms, roles) > distance(before->uniforms, now.uniforms, roles);
    ++counters.matched;

    const Motion motion = blend(*before, now.uniforms, roles, interpolator.blended);
    if (motion == Motion::jump) {
        ++(before->mark != 0 ? counters.repeated_rejections : counters.fresh_rejections);
        now.mark = mark_of_a_jump;
    }
    if (motion != Motion::smooth) return nullptr;
    ++counters.blended;
    return &interpolator.blended;
}

InterpolationReport end_interpolation_frame(FrameInterpolator& interpolator) {
    // The records of the picture before last keep their storage, for the same draws will come again.
    std::swap(interpolator.previous, interpolator.current);
    std::erase_if(interpolator.current, [](const auto& entry) { return entry.second.empty(); });
    for (auto& [key, record] : interpolator.current) record.clear();
    return std::exchange(interpolator.counters, {});
}

} // namespace gpu
