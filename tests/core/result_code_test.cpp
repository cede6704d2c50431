/*
 * Checks both printed forms of a result: of 0xD8E007F7, the top five bits give level 27 and the
 * lowest ten give 1015.
 */
#include <doctest/doctest.h>

#include "core/result_code.h"

using namespace core;

TEST_CASE("a result prints as its raw value, or with its fields") {
    CHECK(fmt::format("{}", ResultCode{0x09401BFE}) == "0x09401BFE");
    CHECK(debug_text({0xD8E007F7}) == "ResultCode(0xD8E007F7 level=27 summary=7 module=1 desc=1015)");
    CHECK(debug_text({0xFFFFFFFF}) == "ResultCode(0xFFFFFFFF level=31 summary=63 module=255 desc=1023)");
}
