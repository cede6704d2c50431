#include "recompiler/codegen/origins.h"

#include <algorithm>
#include <map>

#include "base/hash.h"
#include "recompiler/discover/classify.h"

namespace recompiler {
namespace {

struct Range {
    u32 start;
    u32 end;
};

u32 instruction_size(const GuestModule& image, u32 address, bool thumb) {
    if (!thumb) return 4;
    if (!image.contains(address, 4)) return 2;
    return classify_thumb(image.halfword(address), true, image.halfword(address + 2), address).length;
}

/// How many of an instruction's first bytes the console writes when it links modules: the branch's offset,
/// and the opcode too if it is a call.
u32 linked_size(const GuestModule& image, u32 address, bool thumb) {
    if (!image.is_linked_branch(address)) return 0;
    const bool is_jump_or_conditional = !thumb && image.word(address) >> 24 != 0xEB;
    return is_jump_or_conditional ? 3 : 4;
}

/// The function's instruction bytes, in as few ranges as possible. Leaves out what the console writes.
std::vector<Range> ranges_of(const GuestModule& image, const DiscoveredFunction& function) {
    std::vector<Range> ranges;
    for (const u32 address : function.instructions) {
        const u32 start = address + linked_size(image, address, function.thumb);
        const u32 end = address + instruction_size(image, address, function.thumb);
        if (start >= end) continue;
        if (ranges.empty() || ranges.back().end != start) ranges.push_back({start, start});
        ranges.back().end = end;
    }
    return ranges;
}

u64 hash_of(const GuestModule& image, u32 start, u32 end) {
    if (!image.contains(start, end - start)) return base::fnv1a({});
    return base::fnv1a(std::span(image.code).subspan(start - image.code_base, end - start));
}

/// Cuts wherever a range starts or ends, and keeps what lies in at least one of them.
std::vector<contract::Piece> cut_pieces(const GuestModule& image,
                                        std::span<const std::vector<Range>> functions) {
    std::map<u32, i64> opened_at;
    for (const auto& ranges : functions) {
        for (const Range& range : ranges) {
            ++opened_at[range.start];
            --opened_at[range.end];
        }
    }
    std::vector<contract::Piece> pieces;
    i64 open = 0;
    u32 previous = 0;
    for (const auto& [cut, opened] : opened_at) {
        if (open > 0) pieces.push_back({previous, cut, hash_of(image, previous, cut)});
        open += opened;
        previous = cut;
    }
    return pieces;
}

u32 pieces_before(std::span<const contract::Piece> pieces, u32 address) {
    const auto after = std::partition_point(
        pieces.begin(), pieces.end(), [&](const contract::Piece& piece) { return piece.start < address; });
    return static_cast<u32>(after - pieces.begin());
}

} // namespace

UnitOrigins trace_origins(const GuestModule& image, std::span<const KeptFunction> kept) {
    std::vector<std::vector<Range>> ranges;
    for (const KeptFunction& each : kept) ranges.push_back(ranges_of(image, *each.function));

    UnitOrigins origins;
    origins.pieces = cut_pieces(image, ranges);
    for (size_t i = 0; i < kept.size(); ++i) {
        origins.functions.push_back(
            {static_cast<u32>(origins.runs.size()), static_cast<u32>(ranges[i].size()), kept[i].start});
        for (const Range& range : ranges[i])
            origins.runs.push_back(
                {pieces_before(origins.pieces, range.start), pieces_before(origins.pieces, range.end)});
    }
    return origins;
}

} // namespace recompiler
