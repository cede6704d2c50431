/*
 * Tells whether two console runs agree, and builds saved states to order. `play_frames` and
 * `memory_digest` boil sound, pictures and memory down to checksums in a text. The `furnish_`
 * functions overwrite the services' state with recognisable values for a capture to carry.
 * `decoded_state` captures a console and decodes the result, and `forged_state` changes such a
 * state and packs it again as the body of another save.
 */
#include "support/states.h"

#include <zlib.h>

#include "core/console.h"
#include "core/gpu_view.h"
#include "core/state/packed_block.h"
#include "core/state/regions.h"
#include "support/titles.h"

using namespace core;

namespace {

u32 checksum(u32 so_far, const auto& values) {
    const auto bytes = std::as_bytes(std::span(values));
    // An empty span may have a null pointer, for which `crc32_z` gives its starting value, so the
    // sum so far would be lost.
    return bytes.empty() ? so_far : crc32_z(so_far, reinterpret_cast<const u8*>(bytes.data()), bytes.size());
}

/// Takes the picture from the renderer as a window does, and leaves the console's memory as it is.
std::vector<u8> top_screen(System& system) {
    const auto image = hw_screen_image(system, Screen::top, false);
    return image ? *std::get<gpu::CpuPicture>(image->content).rgba
                 : software_screen_pixels(system, Screen::top);
}

// Ids such as 900 are plain numbers, with no object made for them here. Assigning a whole struct
// also resets the members left out to their defaults.
void furnish_small_services(System& system) {
    system.srv = {.notification_semaphore = 900, .pending_notifications = {2, 3}};
    system.apt = {.lock = 901,
                  .notification_event = 902,
                  .parameter_event = 903,
                  .parameter = AppletParameter{4, 5, AppletSignal{6}, {7}, 8},
                  .cpu_time_limit = 9,
                  .initialized = true,
                  .shared_font = MappedFont{.address = 10, .id = 904},
                  .library_applet = 12,
                  .capture_memory = CaptureMemory{.id = 13, .size = 14},
                  .sys_menu_arg = {15},
                  .keyboard = KeyboardSession{{"hint", "text", 16, {"OK"}, ValidInput::NotBlank},
                                              std::vector<u8>(min_keyboard_config_size),
                                              17}};
    // Only these members of `gsp` change; the rest stay as the title left them.
    system.gsp.gx_commands = {{.command = 200, .params = {1, 2, 3, 4, 5, 6, 300}}};
    system.gsp.reports = {{GspInterrupt::dma, 300, 1, 2, true}};
    system.gsp.bottom_swap_seen = PostedSwap{.index = 1, .left_address = 300};
    // 1ull << 40 does not fit in 32 bits, so a field narrowed on the way would come back as 0.
    system.ir_user = {.shared_memory = 900,
                      .events = {{901, 902, 903}},
                      .receive_buffer =
                          IrReceiveBuffer{.size = 99, .capacity = 8, .first = 1, .next = 3, .count = 2},
                      .connected = true,
                      .report_period = 4,
                      .next_report = 1ull << 40};
    system.ir_rst = {.shared_memory = ServiceBlock{.id = 900, .physical_address = 0x27000000},
                     .update_event = 901,
                     .update_period = 2,
                     .next_update = 1ull << 41,
                     .ring_index = 3,
                     .last_buttons = 4,
                     .ring_ticks = {.latest = 6, .previous = 5}};
    system.nfc = {NfcTagState::scanning, {{3, 4}}};
    system.cecd = {CecdActivity::stopped, {{5, 6}}};
    system.boss = {.optout_flag = 200, .task_finish_event = 2, .task_ids = {0x636261}};
    system.ipc.unhandled_commands = {{{"abc", 0x1234}, 3}};
    system.fs.archives[70] = {.id = ArchiveId::ncch,
                              .ncch_path = NcchPath{0x2'00000001, MediaType::game_card}};
    system.fs.files[71] = {"exefs:/.code", file_source::Owned{{1, 2}}};
    system.fs.directories[72] = {.entries = {{"a", true, 0}, {"b", false, 300}}, .next = 1};
    // Goes through the kernel, where the services around it are just assigned. The count of -1
    // comes back right only if its sign is kept.
    system.kernel.create_service_object(Semaphore{.name = "seats", .count = -1, .maximum = 300});
    system.cheats = {
        {.name = "wide", .saved_bytes = {{300, {.before = 1, .written = 2}}}, .is_enhancement = true}};
}

void furnish_media(System& system) {
    // Both the queue and the current buffer get this one, so the voice holds the same buffer in
    // two places.
    const QueuedBuffer buffer{.address = 1,
                              .length = 2,
                              .format = SampleFormat::Adpcm,
                              .looping = true,
                              .buffer_id = 3,
                              .adpcm_history = {{-4, 5}},
                              .start_position = 6,
                              .played = true};
    system.dsp.listeners.push_back({900, binary_pipe});
    // `record_places` aims at this same last voice. 1.5 and 0.25 are exact in binary, so a round
    // trip can be compared without a tolerance.
    system.dsp.voices.back() = {
        .sync = 300,
        .rate = 1.5,
        .format = SampleFormat::Pcm8,
        .stereo = true,
        .interpolation = VoiceInterpolation::Off,
        .simple_filter = {.on = true, .b0 = 1, .a1 = -2, .last_output = {3, 4}},
        .biquad_filter = {true, 1, 2, 3, {4, 5}, {{{6, 7}, {8, 9}}}, {{{10, 11}, {12, -13}}}},
        .gains = {{{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}}},
        .adpcm_history = {-1, 2},
        .queue = {buffer},
        .current = buffer,
        .samples_left = 7,
        .buffer_length = 8,
        .position_fraction = 0.25,
        .current_buffer_id = 9,
        .previous_buffer_id = 10,
        .play_position = 11};
    system.mic = {.shared_memory = 900,
                  .shared_memory_size = 2,
                  .sampling = MicSampling{200, 3, 4, 5, true, 6, 1ull << 42},
                  .gain = 201,
                  .power = true,
                  .client_version = 7,
                  .buffer_full_event = 901};
    system.camera.cameras[2] = {.active_context = 1, .frame_rate = 200};
    // Context 1 is the one that `active_context` selects, and port 1 below names this camera 2.
    system.camera.cameras[2].contexts[1] = {320, 240, CameraContext::Format::rgb565,
                                            CameraContext::Flip::vertical, CameraContext::Effect::negative};
    system.camera.ports[1] = {.camera = 2,
                              .capturing = true,
                              .receiving = CameraBuffer{.address = 3, .size = 4},
                              .next_capture = 1ull << 43,
                              .trim = {.left = -1, .top = 0, .right = 320, .bottom = 240},
                              .transfer_bytes = 5,
                              .next_vsync = 1ull << 44,
                              .vsync_times = {7, 6},
                              .events = {{900, 901, 902}}};
    system.y2r = {.input_format = Y2rParams::Input::planes_420,
                  .output_format = Y2rParams::Output::rgb5551,
                  .rotation = 3,
                  .block_alignment = true,
                  .input_line_width = 4,
                  .input_lines = 5,
                  .standard_coefficient = 6,
                  .alpha = 7,
                  .dithering = {8, 9, 10},
                  .sending_y = {.address = 11, .transfer_unit = 12, .gap = 13},
                  .sending_u = {14},
                  .sending_v = {15},
                  .sending_yuyv = {16},
                  .receiving = {17},
                  .end_event = 18};
}

void furnish_wireless(System& system) {
    // The last byte is above 127, so reading it as signed would change it. Host, peer, beacon and
    // guest share the address.
    constexpr MacAddress mac{1, 2, 3, 4, 5, 200};
    system.uds = {
        .initialized = true,
        .status_event = 900,
        .node_info = {1},
        .connection = {NetworkStatus::joining, StatusReason::network_ended, 2, 3, {1, 2}, 200, 201, 300},
        .network = std::vector<u8>(network_record_size),
        .host_mac = mac,
        .passphrase = {4},
        .peers = {{5, mac, {6}}},
        .bindings =
            {{.bind_id = 7, .channel = 200, .node_filter = every_node, .event = 901, .packets = {{8, {9}}}}},
        .beacons = {{mac, 11, {10}}},
        .next_beacon = 1ull << 45,
        .pending_join = PendingJoin{.thread = 1, .event = 902, .deadline = 1ull << 46, .spectator = true}};
    system.dlp = {.state = DlpServerState::sending,
                  .most = 3,
                  .manual_accept = true,
                  .guest_records = {{2, mac, {4}, DlpGuestRecordState::released, 300}},
                  .offer = DlpChildInfo{.child = 6, .smdh = {7}, .size = 8},
                  .offer_due = 1ull << 47};
}

} // namespace

// The sums start from 0 in each call, so two runs must be cut into the same calls to give the same
// text.
std::string play_frames(System& system, u32 frames) {
    u32 sound = 0, pictures = 0;
    // Throws away sound from before the first frame, which would otherwise enter the checksum.
    take_samples(system);
    for (u32 played = 0; played < frames; ++played) {
        if (played % 10 == 0) pictures = checksum(pictures, top_screen(system));
        // The console's own count, not `played`, picks the input, so a run split over two calls
        // gets the same input as one in a single call.
        const auto frame = static_cast<u32>(system.clocks.frame_count);
        // At frame 30 the buttons are 30 / 7 % 16 = 4 and the tilt is 3 / 16.
        set_input(system, {.buttons = frame / 7 % 16, .tilt_x = frame % 9 / 16.0f});
        run_frame(system);
        sound = checksum(sound, take_samples(system));
    }
    return fmt::format("{}sound {:08X} pictures {:08X}\n", printed_text(system), sound, pictures);
}

std::string memory_digest(System& system) {
    // What the renderer has drawn but not yet written to memory must land there first, or the
    // checksums would miss it.
    write_back_drawn(system, 0, UINT32_MAX);
    std::string text = fmt::format("cycle {} memory", system.cpu.cycles);
    // Each region starts from 0, so a difference points to one memory.
    for (const auto region : regions_of(system.memory.physical))
        text += fmt::format(" {:08X}", checksum(0, region));
    return text + "\n";
}

// The three parts touch different services, so their order is free. Call it once for each console:
// a second call adds another listener and semaphore.
void furnish_services(System& system) {
    furnish_small_services(system);
    furnish_media(system);
    furnish_wireless(system);
}

std::vector<u8> packed(std::span<const u8> bytes) {
    std::vector<u8> block;
    append_packed_block(block, bytes);
    return block;
}

MachineState decoded_state(System& system) {
    return *decode_machine_state(*capture_machine_state(system));
}

// Only the body is replaced, with a state taken from `system` and not from `base`; the other parts
// of `base` stay. The caller's own copy is left alone.
RawPartsState forged_state(System& system, RawPartsState base,
                           const std::function<void(MachineState&)>& change) {
    MachineState state = decoded_state(system);
    change(state);
    // `change` must leave a state that can be encoded, since the result is used directly.
    base.body = packed(*encode_machine_state(state));
    return base;
}
