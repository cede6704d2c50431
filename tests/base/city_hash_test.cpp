// The expected values are those of Abseil's CityHash64.
#include "base/city_hash.h"

#include <doctest/doctest.h>

#include "base/bytes.h"

TEST_CASE("CityHash64 is version 1.1 at every length") {
    CHECK(base::city_hash64(base::bytes_of("abc")) == 0x24A5B3A074E7F369);

    std::vector<u8> bytes;
    // Each length from 0 to 300 is hashed before the next byte is added, so the first input is
    // empty. Multiplying by 31 makes the order count too.
    u64 folded = 0;
    for (u32 size = 0; size <= 300; ++size) {
        folded = folded * 31 + base::city_hash64(bytes);
        bytes.push_back(static_cast<u8>(size * size * 7 + size * 131 + 5));
    }
    CHECK(folded == 0xD50AD345548B9121);
}
