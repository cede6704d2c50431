/*
 * Picks the chat's relay, nickname and game word, asking environment variables first and falling
 * back to a built-in address, the caller's nickname and the program's file name. The nickname and
 * the game word are cleaned wherever they came from, while the relay is passed on as it was given.
 */
#include "frontend/chat/identity.h"

#include <algorithm>
#include <functional>

#include "base/environment.h"
#include "base/text.h"

namespace frontend {

namespace {

/// No public relay is run for this program, so without a variable that names one the chat looks on this
/// computer.
constexpr std::string_view built_in_relay = "127.0.0.1:24874";

std::string chat_nickname(std::string_view wish) {
    constexpr size_t longest = 16;
    std::u32string name = base::to_code_points(base::trim(wish));
    std::ranges::replace_if(name, base::is_white_space, U'_');
    std::erase_if(name, [](char32_t one) {
        return !base::is_ascii_name_character(one) && !base::is_alphanumeric(one);
    });
    return name.empty() ? "Joueur" : base::to_utf8(name.substr(0, longest));
}

// Upper case comes first, so "cs" and "CS" end as the same word.
std::string game_word(std::string_view wish) {
    constexpr size_t longest = 10;
    std::string word = base::ascii_upper(wish);
    std::erase_if(word, std::not_fn(base::is_ascii_name_character));
    return word.empty() ? "YR" : word.substr(0, longest);
}

// Looks for "cs" anywhere in the file's stem, in either case: "MyCS.exe" gives "cs", which
// `game_word` turns into "CS".
std::string built_in_game_word(const std::filesystem::path& program_file) {
    const std::string program = base::ascii_lower(base::path_to_text(program_file.stem()));
    return program.find("cs") != program.npos || base::environment_variable("YRB_CS_VOICE_ROOT") ? "cs"
                                                                                                 : "YRB";
}

} // namespace

ChatIdentity choose_chat_identity(std::string_view nickname, const std::filesystem::path& program_file) {
    const auto given_relay = base::first_given_variable({"YRB_CHAT_RELAY", "YRB_COOP_RELAY"});
    const auto given_nickname = base::first_given_variable({"YRB_CHAT_NICK", "YRB_COOP_NICK"});
    const auto given_game = base::first_given_variable({"YRB_CHAT_GAME"});
    return {
        .relay = given_relay.value_or(std::string(built_in_relay)),
        .nickname = chat_nickname(given_nickname ? *given_nickname : nickname),
        .game = game_word(given_game.value_or(built_in_game_word(program_file))),
    };
}

} // namespace frontend
