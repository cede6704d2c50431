// The expected digests are those of Python's hashlib.
#include <doctest/doctest.h>

#include "base/sha.h"

using namespace base;

namespace {

/// The digest of the digests of 0 to 200 bytes, which end at every place in a block.
template <class Hash> std::string digest_of_all_lengths() {
    Hash growing, all;
    for (u32 i = 0; i <= 200; ++i) {
        all.add(growing.digest());
        growing.add(std::array{static_cast<u8>(i * 7)});
    }
    return digest_text(all.digest());
}

} // namespace

TEST_CASE("digests of bytes at hand and of bytes in pieces") {
    const std::vector<u8> many(100'000, 'a');
    CHECK(digest_text(sha1(many)) == "c4d4b30851182fc4eb8675494d42fd7f17e29c93");
    CHECK(digest_text(sha256(many)) == "6d1cf22d7cc09b085dfc25ee1a1f3ae0265804c607bc2074ad253bcc82fd81ee");
    CHECK(digest_of_all_lengths<Sha1>() == "df60a30b3e6a69f55cf09284e4e125194738c0de");
    CHECK(digest_of_all_lengths<Sha256>() ==
          "c43614ca86d050b81500ab839e2b7e83381ef396e722c27d3e537ab57268e893");
}
