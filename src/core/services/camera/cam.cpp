/*
 * Carries out the camera service's commands on the state in system.camera: two ports, the cameras
 * that can be put on them, and each camera's contexts with size, flip, effect and format. Activate
 * puts cameras on ports; StartCapture and SetReceiving together plan a capture by setting the
 * port's next_capture to a cycle count. Nothing here moves picture data. Handlers that change
 * which camera a port has, or whether it captures, call update_camera_source before they reply.
 */
#include "core/services/camera/cam.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/log/log.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::cam"};

constexpr ResultCode unfit_size{0xE0E01BFD};

/// A transfer is a whole number of blocks, and at most ten of them.
constexpr u32 transfer_block = 256, max_transfer = 2560, bytes_per_pixel = 2;

/// Ports, cameras and contexts are all selected with one bit each.
template <class Items, class Use> void for_selected(Items& items, u32 selection, Use use) {
    // Bits past the last item are ignored, and with no bit set nothing is called.
    for (u32 i = 0; i < items.size(); ++i)
        if (bit(selection, i)) use(items[i]);
}

template <class Use> void for_contexts(System& system, u32 cameras, u32 contexts, Use use) {
    // Calls use for each pairing: two cameras and two contexts selected make four calls.
    for_selected(system.camera.cameras, cameras,
                 [&](CameraSettings& camera) { for_selected(camera.contexts, contexts, use); });
}

/// For commands that act on only one of two: 1 if just the second is selected, else 0.
u32 one_of_two(u32 selection) {
    // 0b10 gives 1, while 0b01, 0b11 and 0 give 0. The result can thus index a pair without a
    // range check.
    return bits(selection, 0, 2) == 0b10;
}

CameraPort& one_port(System& system, u32 selection) {
    return system.camera.ports[one_of_two(selection)];
}

u64 one_frame_later(const System& system, const CameraPort& port) {
    // A point in time on the CPU's cycle counter, counted from now.
    return system.cpu.cycles + cam_frame_interval(system.camera, port);
}

void stop_port(CameraPort& port) {
    // The port keeps its camera, its vsync and any buffer in receiving, so a later start_capture
    // can still fill that buffer.
    port.capturing = false;
    port.next_capture.reset();
}

void release_port(CameraPort& port) {
    // Goes further than stop_port, as the port loses its camera and its vsync. Only receiving is
    // left, which finalize clears itself.
    stop_port(port);
    port.camera.reset();
    port.next_vsync.reset();
}

void activate(System& system, CommandBuffer request) {
    constexpr u32 third_camera = 0b100;
    const u32 selected = bits(request[1], 0, 3);
    // Port 0 takes the lowest selected camera, port 1 none but the third. 0b101 puts camera 0 on
    // port 0 and camera 2 on port 1; 0b001 leaves port 1 without a camera.
    for (const auto& [index, usable] : {std::pair{0, selected}, {1, selected & third_camera}}) {
        CameraPort& port = system.camera.ports[index];
        const u64 lowest = std::countr_zero(usable);
        // With no bit set, countr_zero gives 32, which is no camera, so this case has to be tested
        // first.
        if (usable == 0) {
            release_port(port);
        } else if (port.camera != lowest) {
            // Reached only when the camera changes. Selecting the same one again leaves a running
            // capture and the planned vsync alone.
            stop_port(port);
            port.camera = lowest;
            // Comes after the camera is set, since the frame interval is asked for the port as it
            // now stands.
            port.next_vsync = one_frame_later(system, port);
        }
    }
    update_camera_source(system);
    reply_success(request);
}

void get_activated(System& system, CommandBuffer request) {
    u32 selection = 0;
    // Turns camera numbers back into the bits that activate takes: camera 2 becomes 0b100.
    for (const CameraPort& port : system.camera.ports)
        if (system.camera.camera_on(port)) selection |= 1u << *port.camera;
    reply_words(request, {selection});
}

void start_capture(System& system, CommandBuffer request) {
    for_selected(system.camera.ports, request[1], [&](CameraPort& port) {
        if (!system.camera.camera_on(port))
            return logger.warn("cam: port {} captures with no camera on it",
                               &port - system.camera.ports.data());
        // A capture needs a start and a buffer, in either order. Here the buffer came first;
        // set_receiving covers the other case. A port that already captures keeps its planned
        // time.
        if (!port.capturing && port.receiving) port.next_capture = one_frame_later(system, port);
        port.capturing = true;
    });
    update_camera_source(system);
    reply_success(request);
}

void stop_capture(System& system, CommandBuffer request) {
    for_selected(system.camera.ports, request[1], stop_port);
    update_camera_source(system);
    reply_success(request);
}

void is_busy(System& system, CommandBuffer request) {
    // Also the answer when no port is selected.
    bool all = true;
    for_selected(system.camera.ports, request[1], [&](const CameraPort& port) { all &= port.capturing; });
    reply_words(request, {all});
}

void initialize(System& system, CommandBuffer request) {
    system.camera.cameras = {};
    // All of the port returns to its defaults except the events, so handles that the title already
    // has still belong to the events in use.
    for (CameraPort& port : system.camera.ports) port = {.events = port.events};
    update_camera_source(system);
    reply_success(request);
}

void finalize(System& system, CommandBuffer request) {
    for (CameraPort& port : system.camera.ports) {
        release_port(port);
        // Trimming, transfer sizes and the cameras' settings outlast this command; initialize is
        // what resets them.
        port.receiving.reset();
    }
    update_camera_source(system);
    reply_success(request);
}

template <CameraPort::EventIndex which> void get_event(System& system, CommandBuffer request) {
    // The reply has one handle, so a request that selects both ports gets the event of port 0.
    const ObjectId event = cam_port_events(system, one_port(system, request[1]))[which];
    reply_new_handle(system.kernel, request, event, "cam event");
}

void set_receiving(System& system, CommandBuffer request) {
    CameraPort& port = one_port(system, request[2]);
    const ObjectId received = cam_port_events(system, port)[CameraPort::received];
    // Clears what an earlier transfer left signaled, so a wait on the event is about the new
    // buffer.
    if (Event* event = system.kernel.objects.get<Event>(received)) event->signaled = false;
    port.receiving = CameraBuffer{request[1], request[3]};
    // A capturing port plans one frame from now, in place of any earlier plan. Otherwise the
    // buffer waits for start_capture.
    port.next_capture = port.capturing ? std::optional(one_frame_later(system, port)) : std::nullopt;
    reply_new_handle(system.kernel, request, received, "cam event");
}

void is_finished_receiving(System& system, CommandBuffer request) {
    bool all = true;
    // No buffer waiting counts as finished, so a port that never had one does too.
    for_selected(system.camera.ports, request[1], [&](const CameraPort& port) { all &= !port.receiving; });
    reply_words(request, {all});
}

void get_vsync_times(System& system, CommandBuffer request) {
    const std::vector<u64>& times = one_port(system, request[1]).vsync_times;
    const memory::StaticBuffer buffer = static_buffer(system.memory, request.tls, 0);
    // The title picks the count, so the product needs 64 bits: 0x20000000 times 8 would wrap to 0
    // in 32.
    const auto size = static_cast<u32>(std::min<u64>(request[2] * u64{sizeof(u64)}, buffer.size));
    std::vector<u8> bytes;
    for (const u64 time : times) base::append(bytes, time);
    // Fits the list to the reply. If four times are asked for and two are stored, 16 bytes of
    // zeros follow them; if more are stored, the last ones are cut off.
    bytes.resize(size);
    write_bytes_coherent(system, buffer.address, bytes);
    reply(request, {}, {}, {static_buffer_descriptor(size, 0), buffer.address});
}

u32 low_half(u32 word) {
    return bits(word, 0, 16);
}

bool is_whole_blocks(u64 pixels) {
    // At two bytes per pixel, this means a multiple of 128 pixels.
    return pixels != 0 && pixels * bytes_per_pixel % transfer_block == 0;
}

/// The most lines that make whole blocks and divide the picture evenly.
std::optional<u32> cam_transfer_lines(u32 width, u32 height) {
    constexpr u32 max_pixels = 2560;
    // Turns away a zero width as well, before the division below.
    if (!is_whole_blocks(width * height)) return std::nullopt;
    // For 256 by 192 the search starts at 2560 / 256 = 10. Neither 10 nor 9 divides 192, but 8
    // does, and 8 lines make 16 blocks. A width above 2560 starts at 0 and finds nothing.
    for (u32 lines = std::min(max_pixels / width, height); lines > 0; --lines)
        if (height % lines == 0 && is_whole_blocks(lines * width)) return lines;
    return std::nullopt;
}

void get_max_lines(System&, CommandBuffer request) {
    // Sides of 16 bits keep their product within 32 bits.
    const auto lines = cam_transfer_lines(low_half(request[1]), low_half(request[2]));
    if (!lines) return reply_result(request, unfit_size);
    reply_words(request, {*lines});
}

void get_max_bytes(System&, CommandBuffer request) {
    const u64 pixels = low_half(request[1]) * low_half(request[2]);
    if (!is_whole_blocks(pixels)) return reply_result(request, unfit_size);
    // Stops at 256 at the latest, because the picture is known to be whole blocks. 256 by 192
    // pixels are 98304 bytes: 2560 and 2304 leave a remainder, 2048 fits 48 times.
    u32 bytes = max_transfer;
    while (pixels * bytes_per_pixel % bytes != 0) bytes -= transfer_block;
    reply_words(request, {bytes});
}

/// Gives one value to the ports that the request's first word selects.
template <class T> void set_on_ports(System& system, CommandBuffer request, T CameraPort::*field, T value) {
    // T is deduced from the member and from the value, so callers must pass exactly the member's
    // type.
    for_selected(system.camera.ports, request[1], [&](CameraPort& port) { port.*field = value; });
    reply_success(request);
}

void set_transfer_lines(System& system, CommandBuffer request) {
    // Words 2 and 3 multiply to pixels, but the port stores bytes. SetTransferBytes sets the same
    // field directly, so the later of the two commands counts.
    set_on_ports(system, request, &CameraPort::transfer_bytes,
                 low_half(request[2]) * low_half(request[3]) * bytes_per_pixel);
}

void set_transfer_bytes(System& system, CommandBuffer request) {
    set_on_ports(system, request, &CameraPort::transfer_bytes, low_half(request[2]));
}

void get_transfer_bytes(System& system, CommandBuffer request) {
    reply_words(request, {one_port(system, request[1]).transfer_bytes});
}

void set_trimming(System& system, CommandBuffer request) {
    // Only the low byte decides, and anything but zero turns trimming on.
    set_on_ports(system, request, &CameraPort::trimming, bits(request[2], 0, 8) != 0);
}

void is_trimming(System& system, CommandBuffer request) {
    reply_words(request, {one_port(system, request[1]).trimming});
}

CameraTrim trim_of(u32 left, u32 top, u32 right, u32 bottom) {
    // Keeps the low 16 bits of each word as a signed number. get_trim undoes this with low_half,
    // so -1 goes back as 0xFFFF.
    return {static_cast<i16>(left), static_cast<i16>(top), static_cast<i16>(right), static_cast<i16>(bottom)};
}

void set_trim(System& system, CommandBuffer request) {
    set_on_ports(system, request, &CameraPort::trim, trim_of(request[2], request[3], request[4], request[5]));
}

void set_centered_trim(System& system, CommandBuffer request) {
    const u32 width = request[2], height = request[3];
    // Half of the spare room goes before the trim: 400 by 240 within 640 by 480 gives left 120 and
    // top 120, then right 520 and bottom 360.
    const u32 left = sign_extend(request[4] - width, 16) / 2, top = sign_extend(request[5] - height, 16) / 2;
    set_on_ports(system, request, &CameraPort::trim, trim_of(left, top, left + width, top + height));
}

void get_trim(System& system, CommandBuffer request) {
    const auto [left, top, right, bottom] = one_port(system, request[1]).trim;
    reply_words(request, {low_half(left), low_half(top), low_half(right), low_half(bottom)});
}

void switch_context(System& system, CommandBuffer request) {
    // The request selects contexts by bit, but the camera stores an index. If both bits are set,
    // the first context becomes active.
    for_selected(system.camera.cameras, request[1],
                 [&](CameraSettings& camera) { camera.active_context = one_of_two(request[2]); });
    reply_success(request);
}

template <unsigned low_bit> void set_frame_rate(System& system, CommandBuffer request) {
    // SetFrameRate has the rate in the lowest byte of word 2, SetCameraPackage in the third: from
    // 0x00050000 the latter takes 5.
    for_selected(system.camera.cameras, request[1],
                 [&](CameraSettings& camera) { camera.frame_rate = static_cast<u8>(request[2] >> low_bit); });
    reply_success(request);
}

template <auto field> void set_context_byte(System& system, CommandBuffer request) {
    for_contexts(system, request[1], request[3], [&](CameraContext& context) {
        // The cast to the member's own type lets one template serve flip, effect and format.
        context.*field = static_cast<std::remove_reference_t<decltype(context.*field)>>(request[2]);
    });
    reply_success(request);
}

struct Size {
    u32 width, height;
};

Size standard_size(u32 word) {
    constexpr Size sizes[] = {{640, 480}, {320, 240}, {160, 120}, {352, 288},
                              {176, 144}, {256, 192}, {512, 384}, {400, 240}};
    const u32 index = bits(word, 0, 8);
    // An index past the table falls back to entry 1, 320 by 240.
    return sizes[index < std::size(sizes) ? index : 1];
}

void resize(System& system, u32 cameras, u32 contexts, Size size) {
    for_contexts(system, cameras, contexts, [&](CameraContext& context) {
        context.width = static_cast<u16>(size.width);
        context.height = static_cast<u16>(size.height);
    });
}

void set_size(System& system, CommandBuffer request) {
    resize(system, request[1], request[3], standard_size(request[2]));
    reply_success(request);
}

void set_free_size(System& system, CommandBuffer request) {
    // The contexts are selected in word 8 here, not in word 3 as for set_size.
    resize(system, request[1], request[8], {request[2], request[3]});
    reply_success(request);
}

/// The first word holds, a byte each: the cameras, the contexts, the flip and the effect.
void set_package_of(System& system, CommandBuffer request, Size size) {
    // The lowest byte comes first on a little-endian host: 0x02010304 selects cameras 0x04 and
    // contexts 0x03, with flip 1 and effect 2.
    const auto [cameras, contexts, flip, effect] = std::bit_cast<std::array<u8, 4>>(request[1]);
    resize(system, cameras, contexts, size);
    for_contexts(system, cameras, contexts, [flip = flip, effect = effect](CameraContext& context) {
        context.flip = CameraContext::Flip{flip};
        context.effect = CameraContext::Effect{effect};
    });
    reply_success(request);
}

void set_package(System& system, CommandBuffer request) {
    set_package_of(system, request, standard_size(request[2]));
}

void set_free_package(System& system, CommandBuffer request) {
    // Both sides share one word, the width in the lower half: 0x00F00190 is 400 by 240.
    set_package_of(system, request, {low_half(request[2]), request[2] >> 16});
}

/// How the two outer cameras stand to each other.
void get_stereo_calibration(System&, CommandBuffer request) {
    // Floats travel as their bit patterns, so 1 is sent as 0x3F800000.
    const auto real = [](f32 value) { return std::bit_cast<u32>(value); };
    reply_words(request, {0, real(1), 0, real(-35), 0, 0, 0, real(64), real(64), real(250), real(35),
                          480 << 16 | 640, 0, 0, 0, 0});
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "StartCapture",         start_capture},
    {0x0002, "StopCapture",          stop_capture},
    {0x0003, "IsBusy",               is_busy},
    {0x0005, "GetVsyncEvent",        get_event<CameraPort::vsync>},
    {0x0006, "GetBufferErrorEvent",  get_event<CameraPort::buffer_error>},
    {0x0007, "SetReceiving",         set_receiving},
    {0x0008, "IsFinishedReceiving",  is_finished_receiving},
    {0x0009, "SetTransferLines",     set_transfer_lines},
    {0x000A, "GetMaxLines",          get_max_lines},
    {0x000B, "SetTransferBytes",     set_transfer_bytes},
    {0x000C, "GetTransferBytes",     get_transfer_bytes},
    {0x000D, "GetMaxBytes",          get_max_bytes},
    {0x000E, "SetTrimming",          set_trimming},
    {0x000F, "IsTrimming",           is_trimming},
    {0x0010, "SetTrim",              set_trim},
    {0x0011, "GetTrim",              get_trim},
    {0x0012, "SetCenteredTrim",      set_centered_trim},
    {0x0013, "Activate",             activate},
    {0x0014, "SwitchContext",        switch_context},
    {0x001A, {},                     answer<1>},
    {0x001C, {},                     answer<1>},
    {0x001D, "SetFlip",              set_context_byte<&CameraContext::flip>},
    {0x001E, "SetFreeSize",          set_free_size},
    {0x001F, "SetSize",              set_size},
    {0x0020, "SetFrameRate",         set_frame_rate<0>},
    {0x0022, "SetEffect",            set_context_byte<&CameraContext::effect>},
    {0x0025, "SetFormat",            set_context_byte<&CameraContext::format>},
    {0x002A, "GetVsyncTimes",        get_vsync_times},
    {0x002B, "GetStereoCalibration", get_stereo_calibration},
    {0x002F, {},                     answer<0>},
    {0x0030, {},                     answer<0>},
    {0x0032, {},                     answer_zeros<6>},
    {0x0033, "SetCameraPackage",     set_frame_rate<16>},
    {0x0034, "SetPackage",           set_package},
    {0x0035, "SetFreePackage",       set_free_package},
    {0x0036, {},                     answer<0>},
    {0x0039, "Initialize",           initialize},
    {0x003A, "Finalize",             finalize},
    {0x003B, "GetActivated",         get_activated},
    {0x003C, {},                     answer<0>},
};
// clang-format on

/// Commands up to this one that are not in the table tune the optics: they succeed and change nothing.
constexpr u16 last_command = 0x003E;

} // namespace

bool cam_service(System& system, CommandBuffer request, u32 header) {
    // An id outside the range gets no reply here, only false for the caller. 0x003F is the first
    // one above it.
    if (command_id(header) == 0 || command_id(header) > last_command) return false;
    // This reply is only for ids that the table lacks, such as 0x0021, so the title still gets an
    // answer.
    if (!run_command(commands, system, request, header)) reply_success(request);
    return true;
}

} // namespace core
