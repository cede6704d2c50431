/*
 * Runs once a frame, before the title does, so that picked paths, finished scans, gamepad events
 * and room news are in place for it.
 */
#include "frontend/frame/housekeeping.h"

#include "frontend/app.h"
#include "frontend/input/gamepad_events.h"
#include "frontend/library/upkeep.h"
#include "frontend/multiplayer/rooms.h"
#include "frontend/recompile/queue.h"
#include "frontend/settings/store.h"
#include "frontend/ui/pickers.h"

namespace frontend {

void do_housekeeping(App& app) {
    // Cleared before new events are taken, so a state key never outlasts one frame.
    app.held.state_key.reset();
    take_picked_paths(app);
    take_scan_result(app);
    take_stale_check_result(app.library);
    poll_recompiles(app);
    take_gamepad_events(app);
    poll_room(app);
    if (const auto notice = take_settings_notice()) app.ui.add_message(*notice);
}

} // namespace frontend
