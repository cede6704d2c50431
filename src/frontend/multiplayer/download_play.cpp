/*
 * Takes the player from a picked offer to a running child. Joining notes in `Multiplayer::wanted`
 * which child is meant and whether the games folder has it; polling then drives the guest until
 * its session is over, and either reports why it stopped or boots the child. A child that the host
 * sent is checked and stored in the `dlp` folder before it is booted from there. That location is
 * also what later tells it apart from the player's own programs.
 */
#include "frontend/multiplayer/download_play.h"

#include <algorithm>

#include "base/files.h"
#include "base/process.h"
#include "base/system_error.h"
#include "core/services/wireless/dlp_guest.h"
#include "frontend/app.h"
#include "frontend/boot/boot.h"
#include "fs/title.h"

namespace frontend {
namespace {

base::Result<std::filesystem::path> children_folder(const App& app) {
    if (app.data_dir) return *app.data_dir / "dlp";
    // With an `error_code` the lookup does not throw, so a missing temporary folder becomes an
    // ordinary reason for the caller.
    std::error_code error;
    const std::filesystem::path temporary = std::filesystem::temp_directory_path(error);
    if (error) return base::reason_of(error);
    return temporary / "dlp";
}

/// Checks both ids: that in the program's own header decides whose saves it opens, and the archive's which
/// file it replaces here.
bool is_offered_child(const std::shared_ptr<const fs::RomImage>& image, u64 offered) {
    const auto cia = fs::parse_cia(image->bytes());
    if (!cia || !cia->belongs_to(offered) || fs::title_kind(cia->title_id) != fs::TitleKind::download_play)
        return false;
    // The program is checked as it will be booted: a file can be an archive and a card at once.
    const auto program = fs::open_title_image(image);
    // The header and the extended header each carry an id, and a difference from the archive's in
    // either one is enough to refuse the file.
    return program && program->header.program_id == cia->title_id &&
           program->exheader.program_id == cia->title_id;
}

/// Several guests can play on one computer and store the same child at the same moment.
base::Result<void> share_file(const std::filesystem::path& file, std::span<const u8> bytes) {
    // The process id keeps guests on one computer out of each other's unfinished files: process
    // 4120 writes `X.cia.4120`. Only a completely written file is then renamed to `X.cia`.
    const auto fresh = std::filesystem::path(file) += fmt::format(".{}", base::own_process_id());
    auto stored = base::write_file(fresh, bytes);
    if (stored) stored = base::rename_file(fresh, file);
    if (stored) return {};
    std::ignore = base::remove_tree(fresh);
    // Windows replaces no file that another guest is playing.
    const auto there = base::read_file(file);
    // When writing or renaming failed, a file already there with the very same bytes serves as
    // well. Otherwise the first error is returned.
    return there && std::ranges::equal(*there, bytes) ? base::Result<void>() : stored;
}

base::Result<std::filesystem::path> store_child(const App& app, std::span<const u8> bytes, u64 offered) {
    // Comes before any folder or file is made, so that refused bytes never reach the disk.
    if (!is_offered_child(std::make_shared<const fs::RomImage>(std::vector(bytes.begin(), bytes.end())),
                          offered))
        return base::fail("the host sent something that isn't a game");
    const auto folder = children_folder(app);
    TRY(folder);
    TRY(base::create_folders(*folder));
    // Sixteen hex digits with leading zeros, so the id 0x4000100020E00 gives
    // `0004000100020E00.cia`. The result is used unchecked because `is_offered_child` has already
    // parsed the same bytes.
    const std::filesystem::path file = *folder / fmt::format("{:016X}.cia", fs::parse_cia(bytes)->title_id);
    TRY(share_file(file, bytes));
    return file;
}

base::Result<void> boot_child(App& app, const core::dlp_state::Ready& ready, const WantedChild& wanted) {
    std::optional<std::filesystem::path> path = wanted.dlp_child_path;
    // What the host sent wins over the copy in the games folder, which is used only when nothing
    // was sent.
    if (ready.child) {
        const auto stored = store_child(app, *ready.child, wanted.title_id);
        TRY(stored);
        path = *stored;
    }
    if (!path) return base::fail("the game to download went missing");
    app.dlp_launch = ready.launch_parameter;
    TRY(start_game(app, *path));
    // Reached only once the game has started; after a failure the window stays open.
    app.ui.multiplayer_open = false;
    return {};
}

} // namespace

std::optional<std::filesystem::path> strangers_user_dir(const App& app,
                                                        const std::filesystem::path& program) {
    const auto folder = children_folder(app);
    // Decided by place alone: with `/d` as the data folder, `/d/dlp/X.cia` gets `/d/dlp/user`.
    return folder && base::lies_in(program, *folder) ? std::optional(*folder / "user") : std::nullopt;
}

std::optional<std::filesystem::path> local_copy_of(const LibraryState& library, u64 child) {
    const auto& programs = library.download_play_programs;
    const auto program = std::ranges::find(programs, child, &ExtraTitle::title_id);
    return program == programs.end() ? std::nullopt : std::optional(program->path);
}

void join_download_play(App& app, size_t index) {
    auto& guest = app.multiplayer.dlp_guest;
    if (!guest || index >= guest->offers.size()) return;
    const core::DlpOfferEntry& entry = guest->offers[index];
    WantedChild& wanted = app.multiplayer.wanted;
    // Replaced as a whole, so that nothing of an earlier pick remains. This comes before the join,
    // which is told whether a local copy was found.
    wanted = {entry.offer.child, local_copy_of(app.library, entry.offer.child)};
    dlp_guest_join(*guest, entry.host,
                   core::make_node_record(app.settings.console_id, player_name(app.settings)),
                   wanted.dlp_child_path.has_value());
}

void leave_download_play(App& app) {
    if (app.multiplayer.dlp_guest) dlp_guest_leave(*app.multiplayer.dlp_guest);
    app.multiplayer.wanted = {};
}

void poll_download_play(App& app) {
    Multiplayer& multiplayer = app.multiplayer;
    auto& guest = multiplayer.dlp_guest;
    // Needs `room_client`, which `poll_room` checks. `unlink_room` drops the guest, and the next
    // poll makes a new one on the current connection.
    if (!guest) guest = std::make_unique<core::DlpGuest>(room_link(*multiplayer.room_client));
    dlp_guest_poll(*guest, app.clock.now());
    if (!guest->session || !is_over(*guest->session)) return;

    // Both are moved out before booting, because `unlink_room`, which is due before a title
    // starts, destroys the guest along with its session. It also keeps the next frame from
    // handling the same ending twice.
    const core::DlpSession session = *std::exchange(guest->session, std::nullopt);
    const WantedChild wanted = std::exchange(multiplayer.wanted, {});
    // A session that is over has either stopped or is ready; `std::get` would throw on another
    // state.
    if (const auto* stopped = std::get_if<core::dlp_state::Stopped>(&session.state))
        app.ui.message = fmt::format("Download Play stopped, {}.", stopped->reason);
    else if (const auto booted = boot_child(app, std::get<core::dlp_state::Ready>(session.state), wanted);
             !booted)
        app.ui.message = fmt::format("Download Play could not start the game, {}.", booted.error());
}

} // namespace frontend
