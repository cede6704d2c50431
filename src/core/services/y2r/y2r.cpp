/*
 * Keeps the settings of a colour conversion in `system.y2r` and answers the commands that change,
 * read and run them. The command table at the end binds each id to a handler, often a template
 * instantiated for one field. Settings stay until they are overwritten or reset, so a title may
 * send them in pieces, or most of them as one package, before it starts. Starting runs the whole
 * conversion before the reply goes out, which is why the progress queries can have fixed answers.
 */
#include "core/services/y2r/y2r.h"

#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

// `width` is how many low bits of the word count. With 16, the word 0x10140 stores 0x140, which is
// 320; with the default 8 it would store 0x40.
template <auto field, unsigned width = 8> void set(System& system, CommandBuffer request) {
    auto& value = system.y2r.*field;
    // The cast goes to the field's own type, so one template serves numbers and enums. A format
    // without a name is stored as it came, and `conversion_of` takes an unknown output format as
    // two bytes a pixel.
    value = static_cast<std::remove_reference_t<decltype(value)>>(bits(request[1], 0, width));
    reply_success(request);
}

template <auto field> void get(System& system, CommandBuffer request) {
    reply_words(request, {static_cast<u32>(system.y2r.*field)});
}

// `which` is the slot in the array: the table uses 0 for spatial and 1 for temporal.
template <size_t which> void set_dithering(System& system, CommandBuffer request) {
    system.y2r.dithering[which] = bits(request[1], 0, 8);
    reply_success(request);
}

template <size_t which> void get_dithering(System& system, CommandBuffer request) {
    reply_words(request, {system.y2r.dithering[which]});
}

/// The second word, the size of the whole transfer, follows from the picture's.
template <Y2rTransfer Y2rParams::*transfer> void set_transfer(System& system, CommandBuffer request) {
    // The unit and the gap are 16 bits wide, so the upper halves of words 3 and 4 are dropped.
    system.y2r.*transfer = {request[1], static_cast<u16>(request[3]), static_cast<u16>(request[4])};
    reply_success(request);
}

/// Coefficients travel two to a word.
void set_coefficients(System& system, CommandBuffer request) {
    Y2rCoefficients& coefficients = system.y2r.coefficients;
    // Even coefficients sit in the low half and odd ones in the high half: number 5 comes from
    // word 3, bits 16 to 31. A half of 0xFFFF becomes -1.
    for (u32 i = 0; i < coefficients.size(); ++i)
        coefficients[i] = sign_extend(request[1 + i / 2] >> (i % 2 * 16), 16);
    reply_success(request);
}

// Packs in the same layout that `set_coefficients` reads, for the current coefficients and the
// standard ones alike.
void reply_coefficients(CommandBuffer request, const Y2rCoefficients& coefficients) {
    // Must start at zero, because the halves are merged in with OR.
    std::array<u32, 4> words{};
    // Without the cut to 16 bits, the sign bits of a negative even coefficient would overwrite its
    // neighbour in the high half.
    for (u32 i = 0; i < coefficients.size(); ++i)
        words[i / 2] |= bits(coefficients[i], 0, 16) << (i % 2 * 16);
    reply_words(request, words);
}

void get_coefficients(System& system, CommandBuffer request) {
    reply_coefficients(request, system.y2r.coefficients);
}

// The whole byte is kept for reading back, but only its low two bits choose: 6 is stored as 6 and
// selects set 2. This replaces custom coefficients, so those have to be sent afterwards.
void choose_standard(Y2rParams& params, u32 word) {
    params.standard_coefficient = bits(word, 0, 8);
    params.coefficients = y2r_standard_coefficients[bits(word, 0, 2)];
}

void set_standard(System& system, CommandBuffer request) {
    choose_standard(system.y2r, request[1]);
    reply_success(request);
}

// Looks up the set that the request names, and leaves the current settings alone.
void get_standard(System&, CommandBuffer request) {
    reply_coefficients(request, y2r_standard_coefficients[bits(request[1], 0, 2)]);
}

void set_package(System& system, CommandBuffer request) {
    Y2rParams& params = system.y2r;
    // For example, 0x01020103 means input format 3, output format 1, rotation 2 and block
    // alignment on.
    params.input_format = Y2rParams::Input{bits(request[1], 0, 8)};
    params.output_format = Y2rParams::Output{bits(request[1], 8, 8)};
    params.rotation = bits(request[1], 16, 8);
    params.block_alignment = bits(request[1], 24, 8) != 0;
    params.input_line_width = bits(request[2], 0, 16);
    params.input_lines = bits(request[2], 16, 16);
    choose_standard(params, request[3]);
    params.alpha = bits(request[3], 16, 16);
    reply_success(request);
}

void get_package(System& system, CommandBuffer request) {
    const Y2rParams& params = system.y2r;
    // The fields are joined without masks. This relies on the setters having cut each to its 8 or
    // 16 bits; a wider value would spill into the next field.
    const u32 formats = static_cast<u32>(params.input_format) | static_cast<u32>(params.output_format) << 8;
    reply_words(request, {formats | params.rotation << 16 | u32{params.block_alignment} << 24,
                          params.input_line_width | params.input_lines << 16,
                          params.standard_coefficient | params.alpha << 16});
}

// Created on first use, by whichever comes first, the request for the handle or a start. Both then
// share one event.
ObjectId end_event(System& system) {
    auto& event = system.y2r.end_event;
    if (!event) event = system.kernel.create_service_event(ResetType::one_shot, "y2r:u end");
    return *event;
}

void get_end_event(System& system, CommandBuffer request) {
    reply_new_handle(system.kernel, request, end_event(system), "y2r:u end event");
}

void start(System& system, CommandBuffer request) {
    // Must come before the signal, so that a thread woken by the event finds the output written.
    // An impossible size returns early from here, and the event is still signalled.
    y2r_convert(system);
    system.kernel.signal_event(end_event(system));
    reply_success(request);
}

void reset(System& system, CommandBuffer request) {
    // The event outlives the reset. Otherwise a later start would signal a new one, and a title
    // waiting on its old handle would never wake.
    system.y2r = {.end_event = system.y2r.end_event};
    reply_success(request);
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "SetInputFormat",       set<&Y2rParams::input_format>},
    {0x0002, "GetInputFormat",       get<&Y2rParams::input_format>},
    {0x0003, "SetOutputFormat",      set<&Y2rParams::output_format>},
    {0x0004, "GetOutputFormat",      get<&Y2rParams::output_format>},
    {0x0005, "SetRotation",          set<&Y2rParams::rotation>},
    {0x0006, "GetRotation",          get<&Y2rParams::rotation>},
    {0x0007, "SetBlockAlignment",    set<&Y2rParams::block_alignment>},
    {0x0008, "GetBlockAlignment",    get<&Y2rParams::block_alignment>},
    {0x0009, "SetSpatialDithering",  set_dithering<0>},
    {0x000A, "GetSpatialDithering",  get_dithering<0>},
    {0x000B, "SetTemporalDithering", set_dithering<1>},
    {0x000C, "GetTemporalDithering", get_dithering<1>},
    {0x000D, "SetEndInterrupt",      set<&Y2rParams::transfer_end_interrupt>},
    {0x000E, "GetEndInterrupt",      get<&Y2rParams::transfer_end_interrupt>},
    {0x000F, "GetEndEvent",          get_end_event},
    {0x0010, "SetSendingY",          set_transfer<&Y2rParams::sending_y>},
    {0x0011, "SetSendingU",          set_transfer<&Y2rParams::sending_u>},
    {0x0012, "SetSendingV",          set_transfer<&Y2rParams::sending_v>},
    {0x0013, "SetSendingYuyv",       set_transfer<&Y2rParams::sending_yuyv>},
    {0x0014, "IsFinishedSending",    answer<1>},
    {0x0015, "IsFinishedSending",    answer<1>},
    {0x0016, "IsFinishedSending",    answer<1>},
    {0x0017, "IsFinishedSending",    answer<1>},
    {0x0018, "SetReceiving",         set_transfer<&Y2rParams::receiving>},
    {0x0019, "IsFinishedReceiving",  answer<1>},
    {0x001A, "SetLineWidth",         set<&Y2rParams::input_line_width, 16>},
    {0x001B, "GetLineWidth",         get<&Y2rParams::input_line_width>},
    {0x001C, "SetLines",             set<&Y2rParams::input_lines, 16>},
    {0x001D, "GetLines",             get<&Y2rParams::input_lines>},
    {0x001E, "SetCoefficients",      set_coefficients},
    {0x001F, "GetCoefficients",      get_coefficients},
    {0x0020, "SetStandard",          set_standard},
    {0x0021, "GetStandard",          get_standard},
    {0x0022, "SetAlpha",             set<&Y2rParams::alpha, 16>},
    {0x0023, "GetAlpha",             get<&Y2rParams::alpha>},
    {0x0024, {},                     acknowledge},
    {0x0025, {},                     answer_zeros<8>},
    {0x0026, "Start",                start},
    {0x0027, {},                     acknowledge},
    {0x0028, "IsBusy",               answer<0>},
    {0x0029, "SetPackage",           set_package},
    {0x002A, {},                     answer<0>},
    {0x002B, "Initialize",           reset},
    {0x002C, "Finalize",             reset},
    {0x002D, "GetPackage",           get_package},
};
// clang-format on

} // namespace

bool y2r_service(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
