/*
 * Gathers the console's state for encoding, and puts a decoded one back. Restoring has no way to
 * fail, so the state must have been checked, and guest memory must already hold the state's pages.
 * The steps of restoring build on one another, so their order matters. The list of cheats and part
 * of the diagnostics stay those of the running program.
 */
#include "core/state/machine_state.h"

#include "core/gpu_view.h"
#include "core/room/client.h"
#include "core/saves/save_keeper.h"
#include "core/services/wireless/loaded_state.h"

#include "core/system.h"

namespace core {

namespace {

TitleSave begun_save_of(const FsService& fs) {
    return fs.keeper ? fs.keeper->begun_save() : TitleSave();
}

RunState capture_run_state(const System& system) {
    RunState run{.exited = system.exited,
                 .faulted = system.faulted,
                 .debug_output = system.svc.debug_output,
                 .fatal_reports = system.diagnostics.fatal_errors,
                 .lcd_force_black = system.screens.force_black,
                 .clocks = system.clocks,
                 .trail = system.diagnostics.instruction_trail};
    // Only the place within the ring is kept: a count of the length plus 3 is stored as 3.
    run.trail.count %= InstructionTrail::length;
    for (const Cheat& cheat : system.cheats) {
        if (cheat.is_enhancement && !cheat.saved_bytes.empty())
            run.cheat_values.push_back({cheat.name, cheat.saved_bytes});
    }
    return run;
}

void restore_parts(System& system, ConsoleParts& parts) {
    // Replaces only the ConsoleParts within the system. The open files come with it, in the file
    // service that check_machine_state has filled.
    static_cast<ConsoleParts&>(system) = std::move(parts);
    // The state's unfinished save may have made or removed files that the title has open.
    system.fs.rebind_user_dir(system.kernel.program_id);
    // The next two lines change nothing for a state that was saved between two frames. In a forged one, an
    // instruction could run twice, and a due timer that the list lacks would stop time for ever.
    system.cpu.branched = false;
    system.kernel.rebuild_timer_list();
    expect_bottom_vblank(system);
}

/// The state may have modules at other addresses, and code that a cheat has changed or put back.
void rebind_recompiled_code(CodeRegistry& registry, const CroRegistry& modules, memory::Memory& memory) {
    // All bases are cleared first, so that a module which the state has not loaded does not keep
    // its former address. Those that are loaded are then gone through with their present bases.
    for (size_t index = 0; index < registry.code.modules.size(); ++index) set_module_base(registry, index, 0);
    std::map<std::string_view, u32> bases;
    for (const CroModule& module : modules.loaded) bases[module.name] = module.base;
    for (const auto& [name, base] : bases) mark_changed_stale(registry, name, base, memory);
    count_changed_functions(registry, memory);
}

void restore_cheat_values(std::vector<Cheat>& cheats, std::vector<SavedCheatValues>& values) {
    std::map<std::string, SavedBytes> by_name;
    // If a name occurs twice, the later entry wins.
    for (SavedCheatValues& saved : values) by_name[std::move(saved.name)] = std::move(saved.saved_bytes);
    for (Cheat& cheat : cheats) {
        // An enhancement that the state does not mention gets an empty entry from the lookup,
        // which clears the bytes it had saved before the load.
        if (cheat.is_enhancement) cheat.saved_bytes = std::exchange(by_name[cheat.name], {});
    }
}

void restore_run_state(System& system, RunState& run) {
    system.exited = run.exited;
    system.faulted = run.faulted;
    system.svc.debug_output = std::move(run.debug_output);
    system.clocks = run.clocks;
    system.screens = {.force_black = run.lcd_force_black};
    system.pacing = {};
    // Rebuilds the diagnostics with the three lists that outlive a load and everything else at its
    // default. The count is reduced again, because a state that was read may hold any number.
    system.diagnostics = {
        .instruction_trail = {run.trail.entries, run.trail.count % InstructionTrail::length},
        .untold = std::move(system.diagnostics.untold),
        .told = std::move(system.diagnostics.told),
        .profile = std::move(system.diagnostics.profile)};
    // Has to follow the rebuilding above, which would otherwise wipe out the reports.
    for (std::string& report : run.fatal_reports) record_fatal_error(system.diagnostics, std::move(report));
    restore_cheat_values(system.cheats, run.cheat_values);
}

} // namespace

base::Result<std::vector<u8>> capture_machine_state(System& system) {
    // What the GPU has drawn goes back to guest memory first, over the whole address range, so
    // that memory copied after this call includes it.
    write_back_drawn(system, 0, UINT32_MAX);

    auto open_files = snapshot_open_files(system.fs, system.title);
    TRY(open_files);
    return encode_machine_state(MachineStateView{.parts = system,
                                                 .open_files = std::move(*open_files),
                                                 .gpu = snapshot(system.gpu),
                                                 .memory_map = capture_memory_map(system.memory),
                                                 .run_state = capture_run_state(system),
                                                 .title_code = system.title.edition.code,
                                                 .begun_save = begun_save_of(system.fs)});
}

void restore_machine_state(System& system, MachineState state) {
    // Taken before the parts are overwritten, because settle_loaded_network needs the network that
    // the console was in until now.
    const FormerNetwork network = former_network(system);
    restore_memory_map(system.memory, std::move(state.memory_map));
    // The keeper takes up the state's unfinished save before restore_parts rebinds the open files,
    // since some of them may exist only in that save.
    if (system.fs.keeper) system.fs.keeper->go_on_with(state.begun_save);
    restore_parts(system, state.parts);
    settle_loaded_network(system, network);
    update_host_sources(system);
    // Other consoles in the state's network may have left the room since.
    if (system.room_link) link_repeat_members(*system.room_link);
    // Needs the modules that restore_parts has brought in, and the memory map restored at the
    // start.
    if (auto& code = system.recompiled.registry) rebind_recompiled_code(*code, system.modules, system.memory);
    restore_snapshot(system.gpu, state.gpu);
    restore_run_state(system, state.run_state);
    forget_waiting_loops(system);
}

} // namespace core
