#include "base/city_hash.h"

#include <bit>
#include <utility>

#include "base/bytes.h"

namespace base {

namespace {

using std::rotr;

constexpr u64 k0 = 0xC3A5C85C97CB3127, k1 = 0xB492B66FBE98F273, k2 = 0x9AE16A3B2F90404F;

u64 word(const u8* at) {
    return load<u64>(at);
}

u64 shift_mix(u64 value) {
    return value ^ value >> 47;
}

u64 join(u64 u, u64 v, u64 factor = 0x9DDFEA08EB382D69) {
    const u64 a = shift_mix((u ^ v) * factor);
    return shift_mix((v ^ a) * factor) * factor;
}

u64 hash_up_to_16(const u8* start, u64 size) {
    const u8* const end = start + size;
    const u64 factor = k2 + 2 * size;
    if (size >= 8) {
        const u64 a = word(start) + k2, b = word(end - 8);
        return join(rotr(b, 37) * factor + a, (rotr(a, 25) + b) * factor, factor);
    }
    if (size >= 4) return join(size + (u64{load<u32>(start)} << 3), load<u32>(end - 4), factor);
    if (size == 0) return k2;
    const u64 y = start[0] + (u64{start[size / 2]} << 8), z = size + (u64{end[-1]} << 2);
    return shift_mix(y * k2 ^ z * k0) * k2;
}

u64 hash_up_to_32(const u8* start, u64 size) {
    const u8* const end = start + size;
    const u64 factor = k2 + 2 * size;
    const u64 a = word(start) * k1, b = word(start + 8), c = word(end - 8) * factor, d = word(end - 16) * k2;
    return join(rotr(a + b, 43) + rotr(c, 30) + d, a + rotr(b + k2, 18) + c, factor);
}

u64 hash_up_to_64(const u8* start, u64 size) {
    const u8* const end = start + size;
    const u64 factor = k2 + 2 * size;
    const u64 a = word(start) * k2, b = word(start + 8), c = word(end - 24), d = word(end - 32);
    const u64 e = word(start + 16) * k2, f = word(start + 24) * 9, g = word(end - 8);
    const u64 h = word(end - 16) * factor;
    const u64 u = rotr(a + g, 43) + (rotr(b, 30) + c) * 9;
    const u64 v = ((a + g) ^ d) + f + 1;
    const u64 w = byte_swap((u + v) * factor) + h;
    const u64 x = rotr(e + f, 42) + c;
    const u64 y = (byte_swap((v + w) * factor) + g) * factor;
    const u64 z = e + f + c;
    const u64 last = byte_swap((x + z) * factor + y) + b;
    return shift_mix((z + last) * factor + d + h) * factor + x;
}

/// Stirs 32 bytes into two words.
std::pair<u64, u64> absorb(const u8* bytes, u64 a, u64 b) {
    const u64 last = word(bytes + 24), first = a + word(bytes);
    const u64 sum = first + word(bytes + 8) + word(bytes + 16);
    return {sum + last, rotr(b + first + last, 21) + rotr(sum, 44) + first};
}

/// The last 64 bytes give the first state; then every 64 from the start on are stirred in.
u64 hash_long(const u8* start, u64 size) {
    const u8* const end = start + size;
    u64 x = word(end - 40), y = word(end - 16) + word(end - 56),
        z = join(word(end - 48) + size, word(end - 24));
    auto v = absorb(end - 64, size, z), w = absorb(end - 32, y + k1, x);
    x = x * k1 + word(start);
    for (const u8* block = start; end - block > 64; block += 64) {
        x = rotr(x + y + v.first + word(block + 8), 37) * k1 ^ w.second;
        y = rotr(y + v.second + word(block + 48), 42) * k1 + v.first + word(block + 40);
        z = rotr(z + w.first, 33) * k1;
        v = absorb(block, v.second * k1, x + w.first);
        w = absorb(block + 32, z + w.second, y + word(block + 16));
        std::swap(z, x);
    }
    return join(join(v.first, w.first) + shift_mix(y) * k1 + z, join(v.second, w.second) + x);
}

} // namespace

u64 city_hash64(std::span<const u8> bytes) {
    if (bytes.size() <= 16) return hash_up_to_16(bytes.data(), bytes.size());
    if (bytes.size() <= 32) return hash_up_to_32(bytes.data(), bytes.size());
    if (bytes.size() <= 64) return hash_up_to_64(bytes.data(), bytes.size());
    return hash_long(bytes.data(), bytes.size());
}

} // namespace base
