/*
 * Answers the friend service from fixed values and a little of the console's configuration. Most
 * commands go straight from the table to a ready-made answer; the functions here serve those that
 * need the profile, the name, the Mii or a buffer. No state is kept between commands, so a login
 * or a change of game mode has no effect on later answers.
 */
#include "core/services/frd.h"

#include <bit>

#include "base/text.h"
#include "core/ipc/answers.h"
#include "core/services/apt/mii.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u32 max_friends = 100;
constexpr u32 presence_size = 0x12C;

void get_my_profile(System& system, CommandBuffer request) {
    constexpr u32 platform = 2;
    const BootConfig& config = system.config;
    // Region, country and language share one word, from the lowest byte up: region 1, country 49
    // and language 1 would give 0x01003101. The language depends on the region too, so both are
    // passed to `language_in`.
    reply_words(request, {static_cast<u32>(config.region) | country_code(config.region) << 8 |
                              language_in(config.region, config.language) << 24,
                          platform});
}

/// This user plays nothing that a friend could join.
void get_my_presence(System&, CommandBuffer request) {
    reply_with_static_buffer(request, {}, {}, presence_size);
}

void get_my_screen_name(System& system, CommandBuffer request) {
    // Twelve UTF-16 units are 24 bytes, exactly the six words of the answer, as the cast below
    // requires. The array starts as zeros because `copy` adds no terminator, so the units after a
    // short name stay zero.
    std::array<char16_t, 12> name{};
    base::to_utf16(system.config.nickname).copy(name.data(), max_nickname_length);
    reply_words(request, std::bit_cast<std::array<u32, 6>>(name));
}

void get_my_mii(System&, CommandBuffer request) {
    // The cast compiles only if the Mii takes exactly 96 bytes, so a change to its layout shows up
    // here.
    reply_words(request, std::bit_cast<std::array<u32, 24>>(console_mii()));
}

/// No friend code is known, so each is answered with zeros.
void unscramble_friend_codes(System&, CommandBuffer request) {
    // The title chooses the count, so it is limited before it sets the size of the answer. A
    // request for 250 codes gets 100, or 800 bytes, and one for none gets an empty buffer.
    const u32 count = std::min(request[1], max_friends);
    reply_with_static_buffer(request, {}, {}, count * u32{sizeof(u64)});
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "HasLoggedIn",               answer<false>},
    {0x0002, "IsOnline",                  answer<false>},
    {0x0003, "Login",                     finish_at_once<2, not_connected>},
    {0x0004, "Logout",                    acknowledge},
    {0x0005, "GetMyFriendKey",            answer_zeros<4>},
    {0x0006, "GetMyPreference",           answer_zeros<3>},
    {0x0007, "GetMyProfile",              get_my_profile},
    {0x0008, "GetMyPresence",             get_my_presence},
    {0x0009, "GetMyScreenName",           get_my_screen_name},
    {0x000A, "GetMyMii",                  get_my_mii},
    {0x000B, "GetMyLocalAccountId",       answer<1>},
    {0x000C, "GetMyPlayingGame",          answer_zeros<4>},
    {0x000D, "GetMyFavoriteGame",         answer_zeros<4>},
    {0x000E, "GetMyNcPrincipalId",        answer<0>},
    {0x000F, "GetMyComment",              answer_zeros<9>},
    {0x0011, "GetFriendKeyList",          answer<0>},
    // These ask about friends, of whom there are none.
    {0x0012, {}, acknowledge}, {0x0013, {}, acknowledge}, {0x0014, {}, acknowledge},
    {0x0015, {}, acknowledge}, {0x0016, {}, acknowledge}, {0x0017, {}, acknowledge},
    {0x0018, {}, acknowledge}, {0x0019, {}, acknowledge}, {0x001A, {}, acknowledge},
    {0x001B, "IsIncludedInFriendList",    answer<false>},
    {0x001C, "UnscrambleFriendCodes",     unscramble_friend_codes},
    {0x001D, "UpdateGameModeDescription", acknowledge},
    {0x001E, "UpdateGameMode",            acknowledge},
    {0x0020, "AttachToEventNotification", acknowledge},
    {0x0021, "SetNotificationMask",       acknowledge},
    {0x0022, "GetEventNotification",      answer<false, 0>},
    {0x0023, "GetLastResponseResult",     answer<not_connected.raw>},
    {0x0027, "ResultToErrorCode",         answer<0>},
    {0x002F, {},                          acknowledge},
    {0x0032, "SetClientSdkVersion",       acknowledge},
};
// clang-format on

} // namespace

bool frd_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
