/*
 * Plays the part of the applets and the home menu for the running title, by answering its requests
 * from `system.apt`. Messages to the title go through one slot: a handler fills it with
 * `set_parameter`, which signals the event that `initialize` handed out, and the title then looks
 * at the message or takes it. Starting an applet usually fills that slot with the closing message
 * at once, while the keyboard keeps a session of its own. The jump requests record a successor and
 * end the process.
 */
#include "core/services/apt/apt.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/log/log.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"
#include "core/kernel/page_pool.h"
#include "core/services/apt/font_block.h"
#include "core/services/apt/mii.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::apt"};

constexpr ResultCode no_parameter{0xC8A0CFFC};
constexpr ResultCode no_shared_font{0xFFFFFFFF};

/// The buffer whose descriptor and address stand from `word` on.
std::vector<u8> read_request_buffer(CommandBuffer request, u32 word, u32 size) {
    // The descriptor holds the buffer's size from bit 14 up, and the smaller size wins. With a
    // descriptor of 0x00080002 that is 32 bytes, even if the title claims 100.
    return read_buffer(request.memory, request[word + 1], std::min(size, request[word] >> 14));
}

/// Gives the title as many bytes as its first static buffer and `most` allow, and says where and how many.
memory::StaticBuffer deliver(System& system, CommandBuffer request, std::span<const u8> bytes,
                             u32 most = UINT32_MAX) {
    memory::StaticBuffer buffer = static_buffer(request.memory, request.tls, 0);
    // The smallest of the three sizes counts: for a buffer of 4096 bytes, a limit of 32 and 16
    // bytes of data it is 16. It must not exceed the data, because `first` below takes that many
    // bytes from it.
    buffer.size = std::min({buffer.size, most, static_cast<u32>(bytes.size())});
    // Without a buffer nothing is written, yet the size is still reported to the caller.
    if (buffer.address != 0) write_bytes_coherent(system, buffer.address, bytes.first(buffer.size));
    return buffer;
}

void get_lock_handle(System& system, CommandBuffer request) {
    auto& lock = system.apt.lock;
    // The mutex is made on the first request and kept. Later requests get new handles to the same
    // object, without which the lock would exclude nobody.
    if (!lock) lock = system.kernel.create_service_object(Mutex{"APT:lock"});
    const u32 attributes = request[1];
    reply(request, {}, {attributes, 0}, {copied_handles(1), system.kernel.create_handle(*lock, "APT:lock")});
}

// Creates the event once and hands out a new handle on each call. A title that initializes again
// therefore waits on the same event that `set_parameter` signals.
Handle event_handle(Kernel& kernel, std::optional<ObjectId>& event, const char* name) {
    if (!event) event = kernel.create_service_event(ResetType::one_shot, name);
    return kernel.create_handle(*event, name);
}

void initialize(System& system, CommandBuffer request) {
    AptState& apt = system.apt;
    const Handle notification = event_handle(system.kernel, apt.notification_event, "APT:notification");
    const Handle parameter = event_handle(system.kernel, apt.parameter_event, "APT:parameter");
    apt.initialized = true;
    // The events have to exist by now: `set_parameter` signals only an event that is there, and
    // the title would otherwise miss its first wake-up.
    set_parameter(system, {.destination = request[1], .signal = AppletSignal::wake_up});
    reply(request, {}, {}, {copied_handles(2), notification, parameter});
}

void get_applet_info(System& system, CommandBuffer request) {
    constexpr u32 media = 0, registered = 1, loaded = 1, attributes = 0;
    reply_long(request, system.kernel.program_id, {media, registered, loaded, attributes});
}

void get_program_id(System& system, CommandBuffer request) {
    reply_long(request, system.kernel.program_id);
}

void is_registered(System& system, CommandBuffer request) {
    // Any other id counts as registered. The general id of library applets does so only while one
    // is prepared or the keyboard is open.
    reply_words(request, {request[1] != applet_id::any_library_applet || system.apt.library_applet ||
                          system.apt.keyboard});
}

// Leaves the message in place, so the title can look at it again. Each look creates another handle
// to the attached object, or gives 0 if there is none.
void glance_parameter(System& system, CommandBuffer request) {
    const auto& parameter = system.apt.parameter;
    if (!parameter) return reply_result(request, no_parameter);
    const Handle object =
        parameter->object ? system.kernel.create_handle(*parameter->object, "APT:parameter object") : 0;
    const auto [address, size] = deliver(system, request, parameter->data);
    // The size is what was delivered, which is less than the message holds if the title's buffer
    // is short.
    reply(request, {}, {parameter->sender, static_cast<u32>(parameter->signal), size},
          {moved_handles(1), object, static_buffer_descriptor(size, 0), address});
}

void receive_parameter(System& system, CommandBuffer request) {
    glance_parameter(system, request);
    // Emptied only now, because the answer is built from the waiting message. Data that did not
    // fit the title's buffer is lost with it. If nothing waited, the error has been sent and this
    // does nothing.
    system.apt.parameter.reset();
}

void cancel_parameter(System& system, CommandBuffer request) {
    system.apt.parameter.reset();
    // The reply is true even when there was no message to cancel.
    reply_words(request, {true});
}

// Gives the block from an earlier request if it is large enough, and otherwise replaces it with a
// larger one. Nothing comes back if the size is too large or the block cannot be created.
std::optional<ObjectId> capture_memory(System& system, u32 requested_size) {
    auto& capture = system.apt.capture_memory;
    if (capture && capture->size >= requested_size) return capture->id;
    // A request for 0 bytes still gets one page. With pages of 4 KiB, 0x5001 becomes 0x6000. The
    // rounded size is what is remembered, so a later request for 0x6000 reuses the block.
    const u64 size = align_up(std::max(requested_size, 1u), memory::page_size);
    if (size > UINT32_MAX) return std::nullopt;
    const auto block =
        create_service_block(system.kernel.objects, system.memory, "APT:capture", static_cast<u32>(size));
    if (!block) return std::nullopt;
    // The old block goes only after the new one exists, so a failure above leaves the title with
    // the memory it had.
    if (capture) release_object(system.kernel.objects, system.memory, capture->id);
    capture = {block->id, static_cast<u32>(size)};
    return block->id;
}

/// Whether the signal asks for memory to capture the screens in, which the home menu or a prepared applet
/// provides.
bool asks_for_memory(const AptState& apt, u32 destination, AppletSignal signal) {
    // With no applet prepared, `library_applet` is empty and equals no id, so only the home menu
    // can match.
    if (signal == AppletSignal::request)
        return destination == applet_id::home_menu || destination == apt.library_applet;
    return signal == AppletSignal::system_request && destination == applet_id::home_menu;
}

/// Only answers a request for capture memory: nobody listens to anything else.
void send_parameter(System& system, CommandBuffer request) {
    const u32 destination = request[2];
    if (asks_for_memory(system.apt, destination, AppletSignal{request[3]})) {
        // The first word of the message is the size that the title wants for its capture.
        const u32 size = base::ByteReader(read_request_buffer(request, 7, request[4])).read<u32>();
        set_parameter(
            system,
            {destination, applet_id::application, AppletSignal::response, {}, capture_memory(system, size)});
    }
    reply_success(request);
}

void prepare_library_applet(System& system, CommandBuffer request) {
    // Kept until the applet is started or cancelled. Meanwhile `is_registered` and
    // `asks_for_memory` take it into account.
    system.apt.library_applet = request[1];
    reply_success(request);
}

std::vector<u8> closing_answer(u32 applet, size_t request_size) {
    if (applet == applet_id::mii_selector || applet == applet_id::system_mii_selector) {
        logger.info("apt: the Mii selector picks the console's Mii");
        return mii_selector_result();
    }
    logger.info("apt: library applet 0x{:03X} started with {} bytes, closing it right away", applet,
                request_size);
    // Zeros, as many as the applet was given, so that the title gets back a block of the size it
    // sent.
    return std::vector<u8>(request_size);
}

void start_library_applet(System& system, CommandBuffer request) {
    const u32 applet = request[1];
    auto argument = read_request_buffer(request, 5, request[2]);
    // From here on the applet no longer counts as prepared. If it is the keyboard, its session
    // takes over that role in `is_registered`.
    system.apt.library_applet.reset();
    if (applet == applet_id::keyboard) {
        // No closing message is set here, because the answer has to wait for the text. The handle
        // from the request is resolved to its object first.
        keyboard_applet_start(system, std::move(argument), system.kernel.resolve_handle(request[4]));
    } else {
        set_parameter(system, {applet, applet_id::application, AppletSignal::wake_up_by_exit,
                               closing_answer(applet, argument.size())});
    }
    reply_success(request);
}

void cancel_library_applet(System& system, CommandBuffer request) {
    system.apt.library_applet.reset();
    // The keyboard may be the applet that is being cancelled, so it is given an empty answer.
    keyboard_applet_answer(system, {}, 0);
    reply_success(request);
}

/// System applets are not emulated: each is over at once, and the title takes the GPU back.
void start_system_applet(System& system, CommandBuffer request) {
    set_parameter(system, {request[1], applet_id::application, AppletSignal::wake_up_by_exit});
    reply_success(request);
}

void jump_to_home_menu(System& system, CommandBuffer request) {
    // The title is told at once that it is back from the home menu, so it carries on instead of
    // waiting.
    set_parameter(system, {applet_id::home_menu, applet_id::application, AppletSignal::wake_up_by_pause});
    reply_success(request);
}

void prepare_application_jump(System& system, CommandBuffer request) {
    constexpr u32 to_itself = 2;
    // A jump to the title's own program id is a restart too, even if the flag does not say so.
    const bool restarts = request[1] == to_itself || request.wide(2) == system.kernel.program_id;
    // This only records the choice; the title runs on until `do_application_jump` ends it.
    system.apt.successor = restarts ? Successor::same_title : Successor::other_program;
    reply_success(request);
}

void do_application_jump(System& system, CommandBuffer request) {
    // A jump that was not prepared restarts the title. The choice must be made before the process
    // ends, since it counts from then on.
    if (system.apt.successor == Successor::none) system.apt.successor = Successor::same_title;
    reply_success(request);
    end_process(system);
}

void jump_to_application(System& system, CommandBuffer request) {
    // Overrides whatever was prepared, and does not compare program ids as
    // `prepare_application_jump` does.
    system.apt.successor = Successor::other_program;
    reply_success(request);
    end_process(system);
}

void use_utility(System& system, CommandBuffer request) {
    constexpr u32 lock_transition = 6;
    constexpr u8 granted = 1;
    const u32 utility = request[1], output_size = request[3];
    // Only this utility returns data, a single byte of 1. For the others the title's buffer stays
    // as it is, though the request succeeds as well.
    if (utility == lock_transition) deliver(system, request, {{granted}}, output_size);
    reply_words(request, {0});
}

void send_capture_info(System& system, CommandBuffer request) {
    // Stored as it came, without a look at the contents, and handed back by
    // `receive_capture_info`. Each call replaces the data of the one before.
    system.apt.sys_menu_arg = read_request_buffer(request, 2, request[1]);
    reply_success(request);
}

void receive_capture_info(System& system, CommandBuffer request) {
    // Before anything was sent the stored data is empty, and the title gets a size of 0.
    const auto [address, size] = deliver(system, request, system.apt.sys_menu_arg, request[1]);
    reply(request, {}, {size}, {static_buffer_descriptor(size, 0), address});
}

void get_shared_font(System& system, CommandBuffer request) {
    auto& font = system.apt.shared_font;
    // Mapped on the first request and then shared. A failed attempt leaves `font` empty, so the
    // next request tries again.
    if (!font) font = map_shared_font(system);
    if (!font) return reply_result(request, no_shared_font);
    reply(request, {}, {font->address},
          {copied_handles(1), system.kernel.create_handle(font->id, "SharedFont")});
}

void get_wireless_reboot_info(System& system, CommandBuffer request) {
    // Without a launch parameter in the configuration, the title gets a default one instead of an
    // error.
    const auto info = system.config.dlp_launch_parameter.value_or(DlpLaunchParameter{});
    const auto [address, size] = deliver(system, request, info, request[1]);
    reply(request, {}, {}, {static_buffer_descriptor(size, 0), address});
}

void set_cpu_time_limit(System& system, CommandBuffer request) {
    // The limit is stored for `get_cpu_time_limit` to return; setting it here does not change any
    // scheduling.
    system.apt.cpu_time_limit = request[2];
    reply_success(request);
}

void get_cpu_time_limit(System& system, CommandBuffer request) {
    reply_words(request, {system.apt.cpu_time_limit});
}

void is_new_model(System& system, CommandBuffer request) {
    reply_words(request, {system.config.new3ds});
}

void get_platform(System& system, CommandBuffer request) {
    reply_words(request, {system.config.new3ds ? 2u : 1u});
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "GetLockHandle",                  get_lock_handle},
    {0x0002, "Initialize",                     initialize},
    {0x0003, "Enable",                         acknowledge},
    {0x0004, "Finalize",                       acknowledge},
    {0x0005, "GetAppletManInfo",               answer<0, 0, applet_id::home_menu, applet_id::application>},
    {0x0006, "GetAppletInfo",                  get_applet_info},
    {0x0009, "IsRegistered",                   is_registered},
    {0x000B, "InquireNotification",            answer<0>},
    {0x000C, "SendParameter",                  send_parameter},
    {0x000D, "ReceiveParameter",               receive_parameter},
    {0x000E, "GlanceParameter",                glance_parameter},
    {0x000F, "CancelParameter",                cancel_parameter},
    {0x0015, "PrepareToStartApplication",      acknowledge},
    {0x0016, "PreloadLibraryApplet",           prepare_library_applet},
    {0x0017, "FinishPreloadingLibraryApplet",  acknowledge},
    {0x0018, "PrepareToStartLibraryApplet",    prepare_library_applet},
    {0x0019, "PrepareToStartSystemApplet",     acknowledge},
    {0x001B, "StartApplication",               acknowledge},
    {0x001E, "StartLibraryApplet",             start_library_applet},
    {0x001F, "StartSystemApplet",              start_system_applet},
    {0x0024, "JumpToApplication",              jump_to_application},
    {0x002B, "PrepareToJumpToHomeMenu",        acknowledge},
    {0x002C, "JumpToHomeMenu",                 jump_to_home_menu},
    {0x0031, "PrepareToDoApplicationJump",     prepare_application_jump},
    {0x0032, "DoApplicationJump",              do_application_jump},
    {0x0035, "ReceiveDeliverArg",              answer_zeros<3>},
    {0x003B, "CancelLibraryApplet",            cancel_library_applet},
    {0x003E, "ReplySleepQuery",                acknowledge},
    {0x003F, "ReplySleepNotificationComplete", acknowledge},
    {0x0040, "SendCaptureBufferInfo",          send_capture_info},
    {0x0041, "ReceiveCaptureBufferInfo",       receive_capture_info},
    {0x0043, "NotifyToWait",                   acknowledge},
    {0x0044, "GetSharedFont",                  get_shared_font},
    {0x0045, "GetWirelessRebootInfo",          get_wireless_reboot_info},
    {0x0046, "Wrap",                           answer_zeros<2>},
    {0x0047, "Unwrap",                         answer_zeros<2>},
    {0x004B, "AppletUtility",                  use_utility},
    {0x004F, "SetApplicationCpuTimeLimit",     set_cpu_time_limit},
    {0x0050, "GetApplicationCpuTimeLimit",     get_cpu_time_limit},
    {0x0055, "SetScreenCapPostPermission",     acknowledge},
    {0x0056, "GetScreenCapPostPermission",     answer<1>},
    {0x0058, "GetProgramID",                   get_program_id},
    {0x0101, "CheckNew3DSApp",                 is_new_model},
    {0x0102, "CheckNew3DS",                    is_new_model},
    {0x0103, "GetPlatform",                    get_platform},
};
// clang-format on

} // namespace

bool apt_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

void set_parameter(System& system, AppletParameter parameter) {
    // Stored before the signal, so that a title which wakes up finds the message. Before
    // `initialize` there is no event, and the message simply waits in its slot.
    system.apt.parameter = std::move(parameter);
    if (system.apt.parameter_event) system.kernel.signal_event(*system.apt.parameter_event);
}

} // namespace core
