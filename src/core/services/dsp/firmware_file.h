// The file "3ds/dspfirm.cdc" on the SD card. Free titles hand it to the sound processor, and are silent or
// end without it. Nothing reads it here, so a stand-in will do where the player has none.
#pragma once

#include <filesystem>

namespace core {

/// Puts the stand-in there if the file is missing. Only called at boot and when a title makes the card by
/// opening it, so a title that deletes the file does not find it again. Does nothing without a card.
void provide_firmware_file(const std::filesystem::path& card);

} // namespace core
