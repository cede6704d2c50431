#include "frontend/start/identity.h"

#include <algorithm>
#include <random>

#include "base/environment.h"
#include "base/text.h"
#include "frontend/settings/store.h"

namespace {

/// No public relay is run for this program, so without a variable that names one the chat looks on this
/// computer.
constexpr std::string_view built_in_relay = "127.0.0.1:24874";

/// Odd, and so never the 0 that stands for none.
u64 random_console_id() {
    std::random_device device;
    return std::uniform_int_distribution<u64>{}(device) | 1;
}

/// The value of the first of the variables that holds text other than white space.
std::optional<std::string> first_given(std::initializer_list<const char*> variables) {
    for (const char* name : variables) {
        auto value = base::environment_variable(name);
        if (value && base::is_utf8(*value) && !base::trim(*value).empty()) return value;
    }
    return std::nullopt;
}

std::string chat_nickname(std::string_view wish) {
    constexpr size_t longest = 16;
    std::u32string name = base::to_code_points(base::trim(wish));
    std::ranges::replace_if(name, base::is_white_space, U'_');
    std::erase_if(name, [](char32_t one) {
        return !base::is_ascii_name_character(one) && !base::is_alphanumeric(one);
    });
    return name.empty() ? "Joueur" : base::to_utf8(name.substr(0, longest));
}

std::string game_word(std::string_view wish) {
    constexpr size_t longest = 10;
    std::string word = base::ascii_upper(wish);
    std::erase_if(word, std::not_fn(base::is_ascii_name_character));
    return word.empty() ? "YR" : word.substr(0, longest);
}

std::string built_in_game_word(const std::filesystem::path& program_file) {
    const std::string program = base::ascii_lower(base::path_to_text(program_file.stem()));
    return program.find("cs") != program.npos || base::environment_variable("YRB_CS_VOICE_ROOT") ? "cs"
                                                                                                 : "YRB";
}

} // namespace

void settle_identity(Settings& settings) {
    if (settings.console_id == 0) {
        settings.console_id = random_console_id();
        save_settings(settings);
    }
    if (base::environment_variable("YRB_UNIQUE_CONSOLE_ID") == "1") settings.console_id = random_console_id();
    if (const auto nickname = first_given({"YRB_UDS_NICK"})) settings.nickname = cut_nickname(*nickname);
}

ChatIdentity choose_chat_identity(std::string_view nickname, const std::filesystem::path& program_file) {
    return {
        .relay = first_given({"YRB_CHAT_RELAY", "YRB_COOP_RELAY"}).value_or(std::string(built_in_relay)),
        .nickname =
            chat_nickname(first_given({"YRB_CHAT_NICK", "YRB_COOP_NICK"}).value_or(std::string(nickname))),
        .game = game_word(first_given({"YRB_CHAT_GAME"}).value_or(built_in_game_word(program_file))),
    };
}
