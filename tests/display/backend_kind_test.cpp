/*
 * Checks that renderer names parse whatever their letter case, and that an empty name or a
 * trailing space yields nothing.
 */
#include <doctest/doctest.h>

#include "display/backend_kind.h"

using namespace display;

TEST_CASE("a renderer's name is read in any capitals") {
    CHECK(parse_renderer_kind("VULKAN") == BackendKind::Vulkan);
    CHECK(parse_renderer_kind("Null") == BackendKind::Software);
    CHECK(parse_renderer_kind("gL") == BackendKind::OpenGl);
    CHECK(!parse_renderer_kind(""));
    CHECK(!parse_renderer_kind("vk "));
}
