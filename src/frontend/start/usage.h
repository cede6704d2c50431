// What `--help` prints.
#pragma once

#include <string_view>

namespace frontend {

// Holds the help text as one raw string literal, so quotes, parentheses and the backslash in
// %APPDATA%\morvek stand as they are printed, without escapes. The text starts right after the
// opening parenthesis, which keeps an empty line from the top of the output, and it ends with a
// line break of its own. Line breaks and the spaces that align the descriptions count as well, and
// the closing mark with its quote must not turn up inside. Nothing here ties the text to the code
// that reads options or picks defaults, so a changed option, default or fallback has to be written
// here by hand too.
inline constexpr std::string_view usage_text = R"usage(morvek - a high-level-emulation 3DS emulator

usage: morvek [rom.3ds|.cxi] [options]

Without a game it opens the library, the games in a folder you pick. The
options below override the settings for this run.

options:
  --renderer <vulkan|gl|software>  presentation backend (default: vulkan,
                                   or gl where Vulkan does not start)
  --rasterizer <hardware|software> where the 3D is drawn (default: hardware,
                                   the host GPU through Vulkan, or software
                                   where that does not start)
  --scale <n>                      window scale factor (default: 2)
  (Esc opens the menu over a game, F1 pauses, F11 goes fullscreen)
  --headless <frames>              run without a window and print a report
  --new3ds                         emulate a New 3DS
  --profile                        collect a sampling profile and print it
  --recompiled <path>              run code tolvane built for the title, a
                                   library or a directory holding <title id>.so
                                   (.dylib on macOS, .dll on Windows, default:
                                   the one tolvane build installed for it, in
                                   the system's place for data,
                                   ~/.local/share/tolvane,
                                   ~/Library/Application Support/tolvane or
                                   %APPDATA%\tolvane)
  --interpreter                    interpret everything, even with recompiled
                                   code around
  --mute                           play no sound
  --data <dir>                     where saves live (default: the system's
                                   place for data, ~/.local/share/morvek,
                                   ~/Library/Application Support/morvek or
                                   %APPDATA%\morvek)
  -h, --help                       show this message

Titles that render text with the system font get a stand-in. A dump replaces it
at sysdata/shared_font.bin, in the working directory or where saves live.
)usage";

} // namespace frontend
