/*
 * Turns a title's configuration block into a request that can be shown, and writes the user's
 * answer back. keyboard_applet_start parses the block and parks request, block and memory id in
 * system.apt.keyboard. keyboard_applet_answer takes that session out, puts the text into the
 * shared memory and sends the block back as the applet's parameter. Lengths are counted in UTF-16
 * units, while texts in the request and the answer are UTF-8.
 */
#include "core/services/apt/keyboard.h"

#include <algorithm>
#include <utility>

#include <fmt/ranges.h>

#include "base/bytes.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/kernel/shared_block.h"
#include "core/services/apt/apt.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::keyboard"};

/// Offsets in the configuration block.
namespace field {
// The three labels have 34 bytes each and fill 0x026 to 0x08B, right up to extra_keys.
constexpr u32 kind = 0x000, last_button = 0x004, valid_input = 0x008, max_length = 0x020, labels = 0x026;
constexpr u32 extra_keys = 0x08C, hint = 0x090;
constexpr u32 initial_text_offset = 0x120, result = 0x138, text_offset = 0x144, text_length = 0x148;
} // namespace field
constexpr u32 number_pad = 2;
constexpr size_t label_units = 17, max_extra_keys = 2, hint_units = 65;
constexpr u64 max_length_without_memory = 64;
/// A block may claim any size, but the configuration counts a text's units in 16 bits.
constexpr u64 max_initial_units = 0x10000;

/// Up to the first zero unit.
std::string decode_text(const u8* bytes, size_t max_units) {
    // A text that fills all max_units needs no closing zero.
    std::u16string units;
    for (size_t i = 0; i < max_units && base::load<char16_t>(bytes + 2 * i) != 0; ++i)
        units += base::load<char16_t>(bytes + 2 * i);
    return base::to_utf8(units);
}

std::vector<std::string> read_buttons(const std::vector<u8>& config) {
    const auto label = [&](size_t slot, std::string_view fallback) {
        const std::string text = decode_text(&config[field::labels + slot * 2 * label_units], label_units);
        return text.empty() ? std::string(fallback) : text;
    };
    switch (base::load<u32>(&config[field::last_button])) {
    // A lone button takes its label from slot 0, else from slot 2, else it is "OK".
    case 0: return {label(0, label(2, "OK"))};
    case 1: return {label(0, "Cancel"), label(1, label(2, "OK"))};
    // Any number above 1 counts as three buttons, so the list always has one to three labels.
    default: return {label(0, "Cancel"), label(1, "I Forgot"), label(2, "OK")};
    }
}

const SharedMemory* find_block(const Kernel& kernel, std::optional<ObjectId> id) {
    return id ? kernel.objects.get<SharedMemory>(*id) : nullptr;
}

/// One unit is kept for the closing zero.
u64 units_that_fit(const SharedMemory& block) {
    // Tiny sizes are raised to one unit first, so the subtraction can't wrap: 512 bytes give 255
    // units, 0 bytes give 0.
    return std::max(block.size / 2, 1u) - 1;
}

std::string read_initial_text(const memory::Memory& memory, const SharedMemory& block, u32 offset,
                              u64 max_length) {
    // The title chooses the offset. Leaving here keeps block.size - offset below from wrapping.
    if (offset >= block.size) return {};
    // One unit past max_length is read, so a text that is too long stays too long instead of being
    // cut to a valid one: with a limit of 8, a text of 12 units comes back with 9.
    const u64 units = std::min({u64{block.size - offset} / 2, max_length + 1, max_initial_units});
    return decode_text(read_block(memory, block, offset, 2 * units).data(), units);
}

KeyboardRequest read_request(const memory::Memory& memory, const std::vector<u8>& config,
                             const SharedMemory* block) {
    base::ByteReader reader(config);
    KeyboardRequest request{.hint = decode_text(&config[field::hint], hint_units),
                            .max_length = reader.at<u16>(field::max_length),
                            .buttons = read_buttons(config),
                            .keys = read_keys(config)};
    // Zero means that the title set no limit. This has to be settled before the initial text is
    // read, which depends on it.
    if (request.max_length == 0)
        request.max_length = block ? units_that_fit(*block) : max_length_without_memory;
    if (block)
        request.text =
            read_initial_text(memory, *block, reader.at<u32>(field::initial_text_offset), request.max_length);
    // An unknown rule leaves Anything in place, which also keeps the index in debug_text inside
    // its table.
    if (const u32 valid = reader.at<u32>(field::valid_input);
        valid <= static_cast<u32>(ValidInput::FixedLength))
        request.valid = static_cast<ValidInput>(valid);
    return request;
}

std::string debug_text(const KeyboardRequest& request) {
    constexpr std::string_view rules[] = {"Anything", "NotEmpty", "NotEmptyNotBlank", "NotBlank",
                                          "FixedLength"};
    return fmt::format("Request {{ hint: {:?}, text: {:?}, max_length: {}, buttons: {}, valid: {} }}",
                       request.hint, request.text, request.max_length, request.buttons,
                       rules[static_cast<size_t>(request.valid)]);
}

/// The title gets the button as one number: 0 with one button, 1 or 2 with two, 3 to 5 with three.
u32 result_of_button(size_t button, size_t button_count) {
    // The first term counts the results that smaller layouts use up: 0, 1 and 3. The middle one of
    // three buttons gives 3 + 1 = 4.
    return static_cast<u32>(button_count * (button_count - 1) / 2 + button);
}

} // namespace

std::u16string read_keys(const std::vector<u8>& config) {
    // The offsets aren't checked, so the block must already be filled up to
    // min_keyboard_config_size.
    if (base::load<u32>(&config[field::kind]) != number_pad) return {};
    std::u16string keys = u"0123456789";
    for (size_t key = 0; key < max_extra_keys; ++key) {
        // A zero unit is an unused extra key.
        if (const auto unit = base::load<char16_t>(&config[field::extra_keys + 2 * key])) keys += unit;
    }
    return keys;
}

bool keyboard_text_acceptable(const KeyboardRequest& request, std::string_view text) {
    const std::u16string units = base::to_utf16(text);
    const size_t length = units.size();
    if (length > request.max_length) return false;
    if (!request.keys.empty() && units.find_first_not_of(request.keys) != units.npos) return false;
    // Empty and blank differ: NotBlank takes an empty text but no text of spaces, and NotEmpty
    // does the reverse.
    const bool blank = base::trim(text).empty();
    switch (request.valid) {
    case ValidInput::NotEmpty: return !text.empty();
    case ValidInput::NotEmptyNotBlank: return !blank;
    case ValidInput::NotBlank: return text.empty() || !blank;
    case ValidInput::FixedLength: return length == request.max_length;
    case ValidInput::Anything: break;
    }
    return true;
}

void keyboard_applet_start(System& system, std::vector<u8> config, std::optional<ObjectId> text_memory) {
    // Only ever grows the block, so the fixed offsets fit both here and when the answer is
    // written.
    config.resize(std::max(config.size(), min_keyboard_config_size));
    auto request = read_request(system.memory, config, find_block(system.kernel, text_memory));
    logger.info("keyboard: a title asks for text, {}", debug_text(request));
    system.apt.keyboard = {std::move(request), std::move(config), text_memory};
}

void keyboard_applet_answer(System& system, std::string_view text, size_t button) {
    std::u16string units = base::to_utf16(text);
    // Taking the session out closes the keyboard, so a second answer finds nothing to do.
    auto session = std::exchange(system.apt.keyboard, std::nullopt);
    if (!session) return;
    auto& [request, config, text_memory] = *session;

    units = units.substr(0, request.max_length);
    if (const SharedMemory* block = find_block(system.kernel, text_memory)) {
        // The title's limit can exceed what the block holds, so the text is cut again. That leaves
        // room for the closing zero, which c_str() supplies to the write below.
        units = units.substr(0, units_that_fit(*block));
        write_block(system.memory, *block, 0,
                    {reinterpret_cast<const u8*>(units.c_str()), 2 * (units.size() + 1)});
    }

    // A position past the end means the last button.
    button = std::min(button, request.buttons.size() - 1);
    base::store(&config[field::result], result_of_button(button, request.buttons.size()));
    base::store(&config[field::text_offset], u32{0});
    base::store(&config[field::text_length], static_cast<u16>(units.size()));
    logger.info("keyboard: closed with {:?} on button {}", text, button);
    // The block is moved away here, so its fields have to be written before.
    set_parameter(system, {applet_id::keyboard, applet_id::application, AppletSignal::wake_up_by_exit,
                           std::move(config)});
}

} // namespace core
