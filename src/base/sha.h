// SHA-1 and SHA-256: `sha256(bytes)` for what is at hand, a `Sha256` for what arrives in pieces.
#pragma once

#include <array>
#include <span>
#include <string>

#include "base/types.h"

namespace base {

/// The two differ in the size of their state and in how a block is mixed into it; the framing is the same.
template <size_t state_words> class Sha {
public:
    using Digest = std::array<u8, 4 * state_words>;

    Sha();

    void add(std::span<const u8> bytes);

    /// The digest of all that was added so far; more may follow.
    Digest digest() const;

private:
    std::array<u32, state_words> state;
    std::array<u8, 64> block{};
    u64 length = 0;
};

/// For formats that prescribe it: SHA-1 is no defence against somebody who wants a match.
using Sha1 = Sha<5>;
using Sha256 = Sha<8>;

Sha1::Digest sha1(std::span<const u8> bytes);
Sha256::Digest sha256(std::span<const u8> bytes);

/// Two lower-case hexadecimal digits a byte.
std::string digest_text(std::span<const u8> digest);

} // namespace base
