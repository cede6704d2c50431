// What stands between a decoded state and the console. A state holds the title's code, so it can do all that
// a title can; these rules keep it from doing more. Ids of kernel objects need no rule: an id that names no
// object is harmless everywhere.
#include <algorithm>
#include <cmath>
#include <limits>

#include "core/state/machine_state.h"

#include "core/system.h"

namespace core {

namespace {

using std::ranges::all_of;

// The free ids may not repeat, the priorities may not lie beyond the lowest, and the linear base
// must be one of the two known ones.
bool kernel_is_sound(const Kernel& kernel) {
    // A set drops repeats, so equal sizes mean that no id is listed as free twice: a list of 4, 4,
    // 7 gives a set of two and fails against its length of three.
    const std::set<ObjectId> free_ids(kernel.objects.free_ids.begin(), kernel.objects.free_ids.end());
    const auto has_priority = [](const ThreadRecord& thread) { return thread.priority <= lowest_priority; };
    // The keys of thread_objects are indices into the threads, so with three threads the highest
    // that passes is 2.
    const auto names_thread = [&](const auto& entry) { return entry.first < kernel.threads.size(); };
    return kernel.valid() && free_ids.size() == kernel.objects.free_ids.size() &&
           all_of(kernel.threads, has_priority) && all_of(kernel.thread_objects, names_thread) &&
           (kernel.linear_base == old_linear_base || kernel.linear_base == new_linear_base);
}

/// A frame whose end lies years ahead would never return, and neither would one in which time wraps round.
bool clocks_are_sound(const RunClocks& clocks, u64 now) {
    // The bound on the present time also serves the sum beside it: below half of the unsigned
    // range, adding a frame's length cannot wrap round and make the second comparison meaningless.
    // A frame end that already lies in the past passes.
    return now <= INT64_MAX && clocks.next_frame_end <= now + frame_cycles;
}

// No open keyboard is fine. An open one needs from one to three buttons.
bool keyboard_is_sound(const std::optional<KeyboardSession>& keyboard) {
    constexpr size_t max_buttons = 3;
    return !keyboard ||
           (!keyboard->request.buttons.empty() && keyboard->request.buttons.size() <= max_buttons);
}

// A report may be without a caller. Where it has one, that is an index into the state's own
// threads, so the count has to come from the same state.
bool gpu_reports_are_sound(const GspState& gsp, size_t thread_count) {
    return all_of(gsp.reports,
                  [&](const GpuReport& report) { return !report.caller || *report.caller < thread_count; });
}

bool input_is_sound(const HidState& hid, const std::optional<IrReceiveBuffer>& ring) {
    // The number of event objects hangs on the shared memory: the full set with it, none without
    // it, and nothing between.
    const size_t events = hid.shared_memory ? hid_event_count : 0;
    if (hid.event_objects.size() != events) return false;
    // Positions stay below the capacity while the count may reach it: with a capacity of 8,
    // `first` and `next` go up to 7 and `count` up to 8. A ring of capacity 0 is measured as if it
    // had 1, so that its positions of 0 still pass.
    return !ring || (std::max(ring->first, ring->next) < std::max(ring->capacity, 1u) &&
                     ring->count <= ring->capacity);
}

/// The filters multiply in 64 bits, which larger coefficients would overflow.
bool are_coefficients(std::initializer_list<i32> values) {
    // Both ends are allowed, so 0x8000 passes although a signed 16-bit number stops at 0x7FFF.
    return all_of(values, [](i32 value) { return value >= -0x8000 && value <= 0x8000; });
}

bool voice_is_sound(const DspVoice& voice) {
    const SimpleFilter& simple = voice.simple_filter;
    const BiquadFilter& biquad = voice.biquad_filter;
    // The rate needs no test for being finite, since a NaN fails the first comparison and infinity
    // the second. The position has no such upper comparison and is tested by itself.
    return voice.rate > 0 && voice.rate <= std::numeric_limits<f32>::max() &&
           std::isfinite(voice.position_fraction) && voice.position_fraction >= 0 &&
           voice.queue.size() <= max_voice_queue_length &&
           are_coefficients(
               {simple.b0, simple.a1, biquad.b0, biquad.b1, biquad.b2, biquad.a[0], biquad.a[1]});
}

bool cameras_are_sound(const CameraState& state) {
    const auto has_context = [](const CameraSettings& each) {
        return each.active_context < each.contexts.size();
    };
    const auto has_camera = [&](const CameraPort& port) {
        // A port without a camera is tested as camera 0, which passes as long as there is a camera
        // at all. A port that names camera 2 needs three of them.
        return port.camera.value_or(0) < state.cameras.size();
    };
    return all_of(state.cameras, has_context) && all_of(state.ports, has_camera);
}

// Most sizes here are upper limits, but the network record is all or nothing: empty, or exactly
// its full size. A join that still waits names its thread by index, which must be among the
// state's threads.
bool network_is_sound(const UdsState& uds, size_t thread_count) {
    const auto is_node = [](const Peer& peer) { return peer.node.size() <= node_record_size; };
    const auto has_room = [](const BoundChannel& binding) {
        return binding.packets.size() <= max_bound_packets;
    };
    return uds.node_info.size() <= node_record_size &&
           (uds.network.empty() || uds.network.size() == network_record_size) &&
           uds.passphrase.size() <= max_passphrase_size && uds.peers.size() <= max_network_nodes &&
           all_of(uds.peers, is_node) && uds.bindings.size() <= max_uds_bindings &&
           all_of(uds.bindings, has_room) && uds.beacons.size() <= max_received_beacons &&
           (!uds.pending_join || uds.pending_join->thread < thread_count);
}

// The stated limit of guests and the list of them are each held to the same maximum, and a guest's
// node record to the size that wireless peers have.
bool download_play_is_sound(const DlpServer& dlp) {
    const auto has_node = [](const DlpGuestRecord& guest) { return guest.node.size() <= node_record_size; };
    return dlp.most <= max_dlp_guests && dlp.guest_records.size() <= max_dlp_guests &&
           all_of(dlp.guest_records, has_node);
}

bool copies_are_sound(const LdrRoState& loader, const memory::PhysicalMemory& physical) {
    return all_of(loader.copies, [&](const auto& entry) {
        const CroCopy& copy = entry.second;
        // The pointer is asked for with the whole mapped length, so the test covers the end of the
        // copy as well as its start. A copy that begins below FCRAM is refused before that.
        return copy.physical_address >= memory::fcram_base &&
               physical.host_pointer(copy.physical_address, copy.mapped_length);
    });
}

// The thread count given to two of the tests is that of the state, while the physical memory is
// the running console's.
base::Result<void> check_values(const MachineState& state, const memory::PhysicalMemory& physical) {
    const ConsoleParts& parts = state.parts;
    // All findings are worked out before the loop looks at one, so each test must cope with a
    // state in which the others fail. The loop names the first failure in this order: with a bad
    // clock and a bad camera, the message tells of the clock.
    const std::pair<std::string_view, bool> findings[] = {
        {"kernel", kernel_is_sound(parts.kernel)},
        {"clock", clocks_are_sound(state.run_state.clocks, parts.cpu.cycles)},
        {"keyboard", keyboard_is_sound(parts.apt.keyboard)},
        {"GPU", gpu_reports_are_sound(parts.gsp, parts.kernel.threads.size())},
        {"input", input_is_sound(parts.hid, parts.ir_user.receive_buffer)},
        {"sound", parts.dsp.voices.size() == dsp_voice_count && all_of(parts.dsp.voices, voice_is_sound)},
        {"camera", cameras_are_sound(parts.camera)},
        {"wireless network", network_is_sound(parts.uds, parts.kernel.threads.size())},
        {"Download Play", download_play_is_sound(parts.dlp)},
        {"module loader", copies_are_sound(parts.ldr_ro, physical)},
    };
    for (const auto& [part, sound] : findings) {
        if (!sound) return base::fail("the state could not be read, its {} holds impossible values", part);
    }
    return {};
}

/// Every file and archive must have its place on this computer.
base::Result<void> open_files_here(const System& system, MachineState& state) {
    // The files are opened into the state's own service and not the console's, so a failure
    // halfway leaves the running title's files alone.
    FsService& service = state.parts.fs;
    for (SavedOpenFile& saved : state.open_files) {
        // The key is copied first because the next line moves the record away.
        const u32 key = saved.key;
        auto file = restore_open_file(std::move(saved), system.title);
        if (!file)
            return base::fail("the mods, update or dump have changed since, put them back to load the state");
        // If two records have the same key, the later one stays.
        service.files.insert_or_assign(key, std::move(*file));
    }
    // The directory and the keeper are the running console's, and they must be in place before the
    // files are rebound to them.
    service.user_dir = system.fs.user_dir;
    service.keeper = system.fs.keeper;
    if (!service.rebind_user_dir(system.kernel.program_id))
        return base::fail("an open file of the state reads from no image of the game's");
    return {};
}

} // namespace

// Stops at the first failure. It alters only the state, filling in its open files and keyboard, so
// a state that has failed here may be half filled and should be dropped.
base::Result<void> check_machine_state(const System& system, MachineState& state) {
    // The kernel's program id chooses the save data that the title opens and formats.
    if (state.parts.kernel.program_id != system.kernel.program_id)
        return base::fail("it was saved from another game");
    if (state.title_code != system.title.edition.code)
        return base::fail("it was saved from another game with the same id, or another version of this one");
    TRY(open_files_here(system, state));
    TRY(check_memory_map(system.memory, state.memory_map));
    TRY(check_snapshot(state.gpu));
    TRY(check_values(state, system.memory.physical));
    // The keys are read anew from the configuration instead of being taken from the state. The
    // configuration is first grown to the least size where it is shorter, and never cut.
    if (auto& keyboard = state.parts.apt.keyboard) {
        keyboard->config.resize(std::max(keyboard->config.size(), min_keyboard_config_size));
        keyboard->request.keys = read_keys(keyboard->config);
    }
    return {};
}

} // namespace core
