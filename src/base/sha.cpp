#include "base/sha.h"

#include <bit>

#include <fmt/format.h>

#include "base/bytes.h"

// The names of the working variables are those of FIPS 180-4.

namespace base {
namespace {

constexpr std::array<u32, 64> sha256_round_constants = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2,
};

template <size_t rounds> std::array<u32, rounds> start_schedule(const u8* block) {
    std::array<u32, rounds> w;
    for (size_t t = 0; t < 16; ++t) w[t] = byte_swap(load<u32>(block + 4 * t));
    return w;
}

u32 choose(u32 x, u32 y, u32 z) {
    return (x & y) ^ (~x & z);
}

u32 majority(u32 x, u32 y, u32 z) {
    return (x & y) ^ (x & z) ^ (y & z);
}

void start(std::array<u32, 5>& state) {
    state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
}

void start(std::array<u32, 8>& state) {
    state = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
}

void mix(std::array<u32, 5>& state, const u8* block) {
    auto w = start_schedule<80>(block);
    for (size_t t = 16; t < 80; ++t) w[t] = std::rotl(w[t - 3] ^ w[t - 8] ^ w[t - 14] ^ w[t - 16], 1);

    auto [a, b, c, d, e] = state;
    for (size_t t = 0; t < 80; ++t) {
        const u32 f = t < 20   ? choose(b, c, d) + 0x5A827999
                      : t < 40 ? (b ^ c ^ d) + 0x6ED9EBA1
                      : t < 60 ? majority(b, c, d) + 0x8F1BBCDC
                               : (b ^ c ^ d) + 0xCA62C1D6;
        const u32 sum = std::rotl(a, 5) + f + e + w[t];
        e = d, d = c, c = std::rotl(b, 30), b = a, a = sum;
    }
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d, state[4] + e};
}

void mix(std::array<u32, 8>& state, const u8* block) {
    using std::rotr;
    auto w = start_schedule<64>(block);
    for (size_t t = 16; t < 64; ++t) {
        const u32 x = w[t - 15], y = w[t - 2];
        w[t] = w[t - 16] + (rotr(x, 7) ^ rotr(x, 18) ^ x >> 3) + w[t - 7] +
               (rotr(y, 17) ^ rotr(y, 19) ^ y >> 10);
    }

    auto [a, b, c, d, e, f, g, h] = state;
    for (size_t t = 0; t < 64; ++t) {
        const u32 t1 =
            h + (rotr(e, 6) ^ rotr(e, 11) ^ rotr(e, 25)) + choose(e, f, g) + sha256_round_constants[t] + w[t];
        const u32 t2 = (rotr(a, 2) ^ rotr(a, 13) ^ rotr(a, 22)) + majority(a, b, c);
        h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
    }
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d,
             state[4] + e, state[5] + f, state[6] + g, state[7] + h};
}

template <class Hash> typename Hash::Digest digest_of(std::span<const u8> bytes) {
    Hash hash;
    hash.add(bytes);
    return hash.digest();
}

} // namespace

template <size_t state_words> Sha<state_words>::Sha() {
    start(state);
}

template <size_t state_words> void Sha<state_words>::add(std::span<const u8> bytes) {
    while (!bytes.empty()) {
        const size_t filled = length % block.size();
        const size_t taken = std::min(bytes.size(), block.size() - filled);
        std::copy_n(bytes.begin(), taken, block.begin() + filled);
        bytes = bytes.subspan(taken);
        length += taken;
        if (length % block.size() == 0) mix(state, block.data());
    }
}

template <size_t state_words> auto Sha<state_words>::digest() const -> Digest {
    // A one bit, zeros, and the length in bits as the last eight bytes of a block.
    std::array<u8, 64 + 8> padding{0x80};
    const size_t length_at = 64 - (length + 8) % 64;
    store(&padding[length_at], byte_swap(length * 8));
    Sha ended = *this;
    ended.add(std::span(padding).first(length_at + 8));

    Digest bytes;
    for (size_t i = 0; i < state_words; ++i) store(&bytes[4 * i], byte_swap(ended.state[i]));
    return bytes;
}

template class Sha<5>;
template class Sha<8>;

Sha1::Digest sha1(std::span<const u8> bytes) {
    return digest_of<Sha1>(bytes);
}

Sha256::Digest sha256(std::span<const u8> bytes) {
    return digest_of<Sha256>(bytes);
}

std::string digest_text(std::span<const u8> digest) {
    return fmt::format("{:02x}", fmt::join(digest, ""));
}

} // namespace base
