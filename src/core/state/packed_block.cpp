// An LZ4 block is a row of sequences: a token, some bytes as they are (literals), and a match that repeats
// earlier bytes. Only the last sequence has no match. So pieces that were compressed apart become one block
// when the literals that end each of them are handed on to the first sequence of the next.
#include "core/state/packed_block.h"

#include <lz4.h>

#include "base/bytes.h"
#include "base/work_pool.h"

namespace core {

namespace {

constexpr size_t piece_size = 1 << 20;

/// A token has four bits for each of its two lengths. If they have this value, further bytes add to the
/// length.
constexpr size_t long_length = 15;
constexpr size_t max_length_byte = 255;
constexpr size_t match_offset_size = 2;

size_t read_length(size_t in_token, const u8*& at) {
    size_t length = in_token;
    for (bool more = in_token == long_length; more; ++at) {
        length += *at;
        more = *at == max_length_byte;
    }
    return length;
}

void append_literals(std::vector<u8>& output, std::span<const u8> literals, u8 match_length_in_token) {
    output.push_back(static_cast<u8>(std::min(literals.size(), long_length) << 4 | match_length_in_token));
    if (literals.size() >= long_length) {
        const size_t rest = literals.size() - long_length;
        output.insert(output.end(), rest / max_length_byte, max_length_byte);
        output.push_back(static_cast<u8>(rest % max_length_byte));
    }
    output.insert(output.end(), literals.begin(), literals.end());
}

/// A compressed piece without its first token and without the literals at both ends.
struct Piece {
    size_t first_literals = 0;
    u8 first_match_length_in_token = 0;
    /// From the first match to the last; empty when the piece has none.
    std::vector<u8> middle;
    size_t last_literals = 0;
};

Piece compress_piece(std::span<const u8> bytes) {
    constexpr int room = LZ4_COMPRESSBOUND(piece_size);
    const auto block = std::make_unique_for_overwrite<u8[]>(room);
    const u8* const end = block.get() + LZ4_compress_default(reinterpret_cast<const char*>(bytes.data()),
                                                             reinterpret_cast<char*>(block.get()),
                                                             static_cast<int>(bytes.size()), room);
    const u8* at = block.get();
    u8 token = *at++;
    Piece piece{.first_literals = read_length(token >> 4, at),
                .first_match_length_in_token = static_cast<u8>(token & long_length)};
    at += piece.first_literals;

    const u8 *const first_match = at, *matches_end = at;
    for (; at != end; at += piece.last_literals) {
        at += match_offset_size;
        read_length(token & long_length, at);
        matches_end = at;
        token = *at++;
        piece.last_literals = read_length(token >> 4, at);
    }
    piece.middle.assign(first_match, matches_end);
    return piece;
}

base::Error damaged(std::string_view how) {
    return base::fail("a part of the state is damaged, {}", how);
}

} // namespace

void append_packed_block(std::vector<u8>& output, std::span<const u8> bytes) {
    const auto start_of = [&](size_t piece) { return std::min(piece * piece_size, bytes.size()); };
    std::vector<Piece> pieces(align_up(bytes.size(), piece_size) / piece_size);
    base::WorkPool::shared().parallel_for(pieces.size(), [&](size_t i) {
        pieces[i] = compress_piece(bytes.first(start_of(i + 1)).subspan(start_of(i)));
    });

    base::append(output, static_cast<u32>(bytes.size()));
    size_t done = 0;
    for (size_t i = 0; i < pieces.size(); ++i) {
        const Piece& piece = pieces[i];
        if (piece.middle.empty()) continue;
        append_literals(output, bytes.first(start_of(i) + piece.first_literals).subspan(done),
                        piece.first_match_length_in_token);
        output.insert(output.end(), piece.middle.begin(), piece.middle.end());
        done = start_of(i + 1) - piece.last_literals;
    }
    append_literals(output, bytes.subspan(done), 0);
}

base::Result<size_t> unpacked_size(std::span<const u8> block) {
    if (block.size() < sizeof(u32)) return damaged("it ends before its size");
    const size_t size = base::load<u32>(block.data());
    if (size > max_length_byte * block.size()) return damaged("it is too short for its size");
    return size;
}

base::Result<base::ZeroedArray<u8>> unpack_block(std::span<const u8> block, size_t max_size) {
    const auto size = unpacked_size(block);
    TRY(size);
    if (*size > max_size || block.size() > LZ4_MAX_INPUT_SIZE) return damaged("it is too large");

    base::ZeroedArray<u8> bytes(*size);
    const auto sequences = base::text_of(block.subspan(sizeof(u32)));
    const int unpacked = LZ4_decompress_safe(sequences.data(), reinterpret_cast<char*>(bytes.data()),
                                             static_cast<int>(sequences.size()), static_cast<int>(*size));
    if (unpacked != static_cast<int>(*size)) return damaged("it does not decompress to its size");
    return bytes;
}

} // namespace core
