/*
 * Builds one fixed room view with four members and three offers, in which ordinary, overlong and
 * missing texts stand side by side.
 */
#include "support/room_scene.h"

#include "support/library_scenes.h"

using namespace frontend;

RoomView made_up_room() {
    // Only the icon is used, so the made-up game needs no title.
    const auto icon = [](u32 number) { return *made_up_game(number, "").icon; };
    const std::string long_name = "A game whose name is longer than the window is wide: Second Edition";
    return {.name = "Ada's room",
            .members = {{"Ada"}, {"Bo", "Markers"}, {"Cy", long_name}, {"Di", "Something else"}},
            .hosted_port = 24873,
            .download_play = std::vector<OfferRow>{
                {"Markers", "Bo", 1, 7, icon(1)},
                {long_name, "Cy", 3, 3, icon(2), "The host's game takes no more guests."},
                {"000400010FACE000", "Di", 0, 15}}};
}
