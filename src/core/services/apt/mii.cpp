/*
 * Builds the console's one Mii as 96 bytes and wraps it in the answer of the Mii selector. The Mii
 * is made anew from constants on each call, with a checksum over its data at the end.
 */
#include "core/services/apt/mii.h"

#include <algorithm>

#include "base/bytes.h"
#include "core/ipc/answers.h"

namespace core {

namespace {

constexpr size_t result_size = 132, guest_index_offset = 0x08, mii_offset = 0x0C;
constexpr u32 no_guest_mii = 0xFFFFFFFF;

u16 crc16_xmodem(std::span<const u8> bytes) {
    u16 crc = 0;
    for (const u8 byte : bytes) {
        // Works from the top bit down. For the single byte 0x01, seven shifts take 0x0100 to
        // 0x8000, and the eighth drops the top bit and leaves 0x1021.
        crc ^= byte << 8;
        for (int i = 0; i < 8; ++i) crc = static_cast<u16>(crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0));
    }
    return crc;
}

} // namespace

std::array<u8, 96> console_mii() {
    constexpr std::array<char16_t, 10> name = {u"Morvek"};
    constexpr size_t checksum_offset = 0x5E;
    std::array<u8, 96> mii{};
    const auto put = [&](size_t offset, std::initializer_list<u8> bytes) {
        std::ranges::copy(bytes, &mii[offset]);
    };

    put(0x00, {0x03, 0x00, 0x00, 0x30}); // version, and the kind of console that made it
    base::store(&mii[0x04], fixed_console_id);
    put(0x0C, {0x91, 0x15, 0x83, 0xC0});             // its own id
    put(0x10, {0x40, 0xF4, 0x07, 0x00, 0x00, 0x01}); // the console's wireless address
    // The ten units fill 0x1A to 0x2D, with zeros after the name.
    base::store(&mii[0x1A], name);
    put(0x2E, {0x40, 0x40});                                     // height and build
    put(0x32, {0x21, 0x01});                                     // hair
    put(0x34, {0x02, 0x68, 0x44, 0x18, 0x26, 0x34, 0x46, 0x14}); // eyes and brows
    put(0x3C,
        {0x81, 0x12, 0x17, 0x68, 0x0D, 0x00, 0x00, 0x29, 0x00, 0x52, 0x48, 0x50}); // the rest of the face
    base::store(&mii[0x48], name);                                                 // its author
    // Covers the 94 bytes before it, so it must come after every other field is written.
    base::store(&mii[checksum_offset], base::byte_swap(crc16_xmodem(std::span(mii).first(checksum_offset))));
    return mii;
}

std::vector<u8> mii_selector_result() {
    std::vector<u8> result(result_size);
    // The bytes before this word and after the Mii stay zero.
    base::store(&result[guest_index_offset], no_guest_mii);
    base::store(&result[mii_offset], console_mii());
    return result;
}

} // namespace core
