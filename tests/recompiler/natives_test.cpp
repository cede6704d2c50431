#include "recompiler/natives/natives.h"

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "recompiler/image/modules.h"
#include "support/sandbox.h"

using namespace recompiler;
using enum NativeRoutine;

namespace {

using Routines = std::vector<NativeRoutine>;

/// The title lays its four divisions this far apart.
constexpr u32 spacing = 0x400;

GuestModule executable() {
    return load_modules(*read_title_image(title_file("variety.cxi")))->front().module;
}

Routines routines_in(const GuestModule& module) {
    Routines routines;
    for (const NativeMatch& match : find_natives(module)) routines.push_back(match.routine);
    return routines;
}

} // namespace

TEST_CASE("a division is taken over only when it looks right and divides right") {
    const GuestModule original = executable();
    const std::vector<NativeMatch> matches = find_natives(original);
    REQUIRE(matches.size() == 4);
    const u32 first = matches[0].address;
    for (u32 i = 0; i < 4; ++i) {
        CHECK(matches[i].address == first + i * spacing);
        CHECK(matches[i].routine == NativeRoutine(i));
    }
    // The 64-bit division always goes round 64 times, and the signed one takes a few more instructions for
    // each sign.
    CHECK(matches[2].costs == std::vector<u16>(8, 716));
    CHECK(matches[3].costs[0] == 728);
    CHECK(matches[3].costs[31] == 734);

    struct Change {
        const char* what;
        NativeRoutine routine;
        u32 offset;
        u32 word;
        Routines left;
    };
    const Change changes[] = {
        {"a call that leads elsewhere", ldivmod, 40, 0xEB001234, {uidivmod, idivmod, uldivmod}},
        {"a jump in place of the call", ldivmod, 40, 0xEA001234, {uidivmod, idivmod, uldivmod}},
        {"an entry that leaves the signed routine", uidivmod, 44, 0xEA000000, {idivmod, uldivmod, ldivmod}},
        {"the remainder's sign forgotten", idivmod, 0x148, 0xE1A00000, {uldivmod, ldivmod}},
        {"a loop without end", idivmod, 0x140, 0xEAFFFFFE, {uldivmod, ldivmod}},
        {"a caller's register spoiled", idivmod, 0xF0, 0xE3A07000, {uldivmod, ldivmod}},
        {"one round too few, and the signed division calls it",
         uldivmod,
         40,
         0xE3A0603F,
         {uidivmod, idivmod}},
    };
    for (const Change& change : changes) {
        INFO(std::string(change.what));
        GuestModule module = original;
        base::store(&module.code[first - module.code_base + u32(change.routine) * spacing + change.offset],
                    change.word);
        CHECK(routines_in(module) == change.left);
    }

    GuestModule shifted = original;
    shifted.code.insert(shifted.code.begin(), 2, 0);
    CHECK(routines_in(shifted).empty());
}

TEST_CASE("each native is written as an override") {
    CHECK(write_natives(std::vector<NativeMatch>{{0x001210B0, uidivmod, {14, 19}}}) ==
          R"(/* the C library's divisions, run on the host, see natives. */

#include "overrides.h"

/* a host sets this to 0 to have the library's own code run instead. */
RECOMP_EXPORT uint8_t recomp_natives = 1;

RECOMP_OVERRIDE(0x001210B0) {
    static const uint16_t costs[] = {14, 19};
    RECOMP_NATIVE(0x001210B0u, uidivmod, costs, RECOMP_ORIGINAL(0x001210B0));
}
)");
}

TEST_CASE("an image full of divisions holds nobody up") {
    GuestModule module = executable();
    const std::vector<u8> once = module.code;
    for (int copy = 0; copy < 100; ++copy) module.code.insert(module.code.end(), once.begin(), once.end());
    u32 asked = 0;
    const auto stop_at_once = [&] { return ++asked == 0; };
    CHECK(find_natives(module, stop_at_once).empty());
    CHECK(asked == 48);
}
