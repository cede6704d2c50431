/*
 * Answers questions about the console from `system.config`, the country tables and a few
 * constants. The table leads the block commands to one handler, `get_block`: `block_content` gives
 * the start of a block, and `fill_buffer` puts it into the title's buffer. The handlers keep no
 * state and change no setting, so the commands may come in any order.
 */
#include "core/services/cfg.h"

#include "base/bytes.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::cfg"};

// A title's number is cast to this type unchecked, so a value may have no name here;
// `block_content` deals with those after its switch.
enum class ConfigBlock : u32 {
    backlight = 0x00050001,
    stereo_camera = 0x00050005,
    sound_output = 0x00070001,
    console_id = 0x00090000,
    user_name = 0x000A0000,
    birthday = 0x000A0001,
    language = 0x000A0002,
    country = 0x000B0000,
    country_name = 0x000B0001,
    parental_controls = 0x000C0000,
    agreement_version = 0x000D0000,
};

constexpr ResultCode no_such_country{0xD90103FA};

/// As many whole values as fit into `size` bytes.
template <class Values> std::vector<u8> whole_values(const Values& values, u32 size) {
    std::vector<u8> bytes;
    // A value that does not fit is left out whole and never cut: with a `size` of 5, values of two
    // bytes give four bytes.
    for (const auto value : values)
        if (bytes.size() + sizeof value <= size) base::append(bytes, value);
    return bytes;
}

/// The start of a block; the rest of it is zero.
std::vector<u8> block_content(const BootConfig& config, ConfigBlock block, u32 size) {
    constexpr u8 stereo_sound = 1;
    switch (block) {
    case ConfigBlock::backlight:
    case ConfigBlock::parental_controls: return {};
    case ConfigBlock::stereo_camera:
        return whole_values(std::array{62.0f, 289.0f, 76.8f, 46.08f, 10.0f, 5.0f, 55.58f, 21.57f}, size);
    case ConfigBlock::sound_output: return {stereo_sound};
    case ConfigBlock::console_id:
        // Split into bytes so that a short buffer still gets the first part of the number. As one
        // value of eight bytes it would be left out entirely.
        return whole_values(std::bit_cast<std::array<u8, 8>>(config.console_id), size);
    case ConfigBlock::user_name:
        // The nickname's limit counts UTF-16 units, so the cut comes after the conversion.
        return whole_values(base::to_utf16(config.nickname).substr(0, max_nickname_length), size);
    case ConfigBlock::birthday:
    case ConfigBlock::agreement_version: return whole_values(std::array{u16{0x0101}}, size);
    case ConfigBlock::language: return {language_in(config.region, config.language)};
    case ConfigBlock::country:
    // The code is the fourth byte, which is the top one when the title reads a little-endian word.
    case ConfigBlock::country_name: return {0, 0, 0, country_code(config.region)};
    }
    // Reached by blocks without a case. `get_block` still reports success for them, so this log
    // line is the one sign that the zeros are made up.
    logger.debug("cfg: block 0x{:08X} is not implemented, returning zeroes", static_cast<u32>(block));
    return {};
}

void get_block(System& system, CommandBuffer request) {
    const u32 size = request[1];
    // Word 1 of the request is the size, word 2 the block and word 4 the buffer's address.
    fill_buffer(system.memory, request[4], size, block_content(system.config, ConfigBlock{request[2]}, size));
    reply_success(request);
}

void get_region(System& system, CommandBuffer request) {
    reply_words(request, {static_cast<u32>(system.config.region)});
}

void is_canada_or_usa(System& system, CommandBuffer request) {
    reply_words(request, {system.config.region == ConsoleRegion::america});
}

void get_model(System& system, CommandBuffer request) {
    constexpr u32 original = 0, newer = 2;
    reply_words(request, {system.config.new3ds ? newer : original});
}

/// Letters travel in one word, the first in its low byte.
void get_country_letters(System&, CommandBuffer request) {
    const std::string_view letters = country_letters(static_cast<u16>(request[1]));
    if (letters.empty()) return reply_result(request, no_such_country);
    // For "US" the bytes 0x55 and 0x53 make the word 0x5355.
    reply_words(request, {base::load<u16>(base::bytes_of(letters).data())});
}

void get_country_code(System&, CommandBuffer request) {
    // The reverse of `get_country_letters`: 0x5355 becomes "US". The upper half of the word is
    // ignored. No zero follows the two letters, so their length is passed along.
    const auto letters = std::bit_cast<std::array<char, 2>>(static_cast<u16>(request[1]));
    const u8 code = country_code({letters.data(), letters.size()});
    // Zero is no country's code here; it means that the letters were not found.
    if (code == 0) return reply_result(request, no_such_country);
    reply_words(request, {code});
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "GetConfigInfoBlk2",    get_block},
    {0x0002, "SecureInfoGetRegion",  get_region},
    {0x0003, "GenHashConsoleUnique", answer<fixed_console_id & UINT32_MAX, (fixed_console_id >> 32)>},
    {0x0004, "GetRegionCanadaUSA",   is_canada_or_usa},
    {0x0005, "GetSystemModel",       get_model},
    {0x0006, "GetModel2DS",          answer<1>},
    {0x0009, "GetCountryCodeString", get_country_letters},
    {0x000A, "GetCountryCodeID",     get_country_code},
    {0x0401, "GetConfigInfoBlk8",    get_block},
    {0x0801, "GetConfigInfoBlk8",    get_block},
};
// clang-format on

} // namespace

bool cfg_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
