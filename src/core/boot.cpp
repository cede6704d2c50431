/*
 * Builds a console in one pass. The image is opened, an update and mods are laid over it, the
 * model and region are settled from the result, and then the System is made and given its memory,
 * kernel settings, code and main thread. Ownership moves on the way: `config` goes into the System
 * once the title has had its say, and the game follows after create_process and edition_of have
 * read it. Cheats load after that second move because they take the title from the System. An
 * image that cannot be opened and a failed create_process both end in could_not_open.
 */
#include "core/boot.h"

#include "base/text.h"
#include "core/cheats/engine.h"
#include "core/loader/loader.h"
#include "core/loader/log.h"
#include "core/loader/mods.h"
#include "core/loader/recompiled_code.h"
#include "core/saves/save_keeper.h"
#include "core/services/dsp/firmware_file.h"
#include "core/services/fs/host_paths.h"
#include "fs/smdh.h"
#include "fs/title.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u32 mebibyte = 1u << 20;

MemoryMode memory_mode(const fs::ExHeader& exheader, bool new_model) {
    // The header's system_mode is the place in this table, not the number stored in the entry:
    // system_mode 1 gives {2, 96 MiB}.
    constexpr MemoryMode by_system_mode[] = {
        {0, 64 * mebibyte}, {2, 96 * mebibyte}, {3, 80 * mebibyte}, {4, 72 * mebibyte}, {5, 32 * mebibyte}};
    // An old model counts as 0 here whatever the header says, and so takes its size from the
    // table. A new model does the same when its mode is not 1, 2 or 3.
    switch (new_model ? exheader.new_model_mode : 0) {
    case 1:
    case 3: return {6, 124 * mebibyte};
    case 2: return {7, 178 * mebibyte};
    default: return by_system_mode[exheader.system_mode];
    }
}

ConsoleRegion usual_region(std::string_view product_code) {
    // The length is given because a view made from the literal alone would end before the zero
    // character.
    constexpr std::string_view padding{" \0", 2};
    // If the code is all padding, find_last_not_of gives npos, and npos + 1 wraps to 0. The code
    // is then empty and the answer is america.
    product_code = product_code.substr(0, product_code.find_last_not_of(padding) + 1);
    if (product_code.ends_with('J')) return ConsoleRegion::japan;
    if (product_code.ends_with('P')) return ConsoleRegion::europe;
    return ConsoleRegion::america;
}

void fit_console_to_title(BootConfig& config, const fs::Ncch& game) {
    // The title can raise the request but not lower it, so a user's wish for the new model stays
    // in force for a title that does not need it.
    if (game.header.needs_new_model()) config.new3ds_requested = true;
    config.new3ds = config.new3ds_requested;
    const auto icon = game.exefs_section("icon");
    config.region = choose_region(icon ? fs::smdh_regions(*icon) : 0, usual_region(game.header.product_code),
                                  config.language);
}

void prepare_kernel(Kernel& kernel, const fs::Ncch& game) {
    constexpr u16 first_kernel_with_new_linear_base = 0x22C;
    const fs::ExHeader& exheader = game.exheader;
    kernel.program_id = game.header.program_id;
    // The bound is inclusive: version 0x22C gets the new base, 0x22B the old one. The end starts
    // equal to the base, so the linear range begins empty.
    kernel.linear_base =
        exheader.kernel_version >= first_kernel_with_new_linear_base ? new_linear_base : old_linear_base;
    kernel.linear_end = kernel.linear_base;
    kernel.application_region = static_cast<FcramRegion>(exheader.memory_type);
    kernel.blocks_from_application_region = exheader.shared_device_memory;
}

/// Gives the title its memory, its code, its main thread and its recompiled code.
base::Result<void> create_process(System& system, const fs::Ncch& game) {
    const fs::ExHeader& exheader = game.exheader;
    const MemoryMode mode = memory_mode(exheader, system.config.new3ds);
    // This replaces the whole memory object, so it must come before the code segments and the
    // stack are mapped.
    system.memory = memory::Memory(system.config.new3ds, mode.application_size);
    prepare_kernel(system.kernel, game);
    init_config_and_shared_page(system, mode);
    const auto changed_by_mod = map_code_segments(system, game);
    TRY(changed_by_mod);
    TRY(map_main_stack(system.memory, exheader));

    system.kernel.create_thread(system.memory, {.name = "main",
                                                .entry = exheader.text.address,
                                                .stack_top = main_stack_top,
                                                .priority = exheader.priority,
                                                .processor = exheader.ideal_processor});
    loader_log.info("entry 0x{:08X}, stack top 0x{:08X}, priority {}, {} MiB app memory",
                    exheader.text.address, main_stack_top, exheader.priority,
                    mode.application_size / mebibyte);
    choose_recompiled_code(system, game, *changed_by_mod);
    return {};
}

base::Error could_not_open(const std::filesystem::path& image, const auto& reason, bool ends_early) {
    return base::fail("could not open {}, {}{}", base::path_to_text(image), reason,
                      ends_early ? ", its download or copy may not have finished" : "");
}

bool ends_early(const fs::FsError& error) {
    // An unreadable RomFS has several causes, so its own flag decides. For other errors, the kind
    // alone tells whether the image ended too soon.
    const auto* romfs = std::get_if<fs::fs_error::RomFsUnreadable>(&error.kind);
    return romfs ? romfs->out_of_range : std::holds_alternative<fs::fs_error::OutOfRange>(error.kind);
}

} // namespace

base::Result<OwnedSystem> boot_console(BootConfig config, const std::filesystem::path& image) {
    auto game = fs::open_title_image(image);
    if (!game) return could_not_open(image, game.error(), ends_early(game.error()));
    loader_log.info("loaded {} [{}] title={:016X} v{}", game->exheader.title, game->header.product_code,
                    game->header.program_id, game->header.version);
    // Asked while the game is still as it was opened, before the update and mods are applied. The
    // answer is kept to explain a later failure of create_process.
    const bool is_cut_short = warn_if_cut_short(*game);

    // An update and then a mod may each replace the extended header: nothing may be read from it before both
    // are applied.
    if (config.update_file) load_update(*game, *config.update_file);
    apply_mods(*game, config.data_dir);
    fit_console_to_title(config, *game);

    // `config` is moved from here on, so later steps read `system->config`.
    OwnedSystem system(new System(std::move(config)));
    system->title.dlc = load_dlc(*game, system->config.dlc_files);
    tell_missing_parts(*system, *game);
    if (const auto created = create_process(*system, *game); !created)
        return could_not_open(image, created.error(), is_cut_short);
    system->title.edition = edition_of(*game);
    system->title.game = std::move(*game);
    load_title_cheats(*system);
    // The kernel's program_id was set in create_process, so the save folder cannot be chosen
    // earlier.
    system->fs.keeper =
        std::make_shared<SaveKeeper>(savedata_dir(system->fs.user_dir, system->kernel.program_id));
    provide_firmware_file(sd_card_dir(system->fs.user_dir));
    return system;
}

} // namespace core
