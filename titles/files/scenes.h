// What the title does with files, in this order. Each prints what it finds.
#pragma once

#include "romfs.h"

void use_save_data(void);
/// Size and checksum of every file of the game, its update and its add-on content.
void list_contents(void);
/// Puts the console's own archives on the SD card.
void copy_system_archives(void);
/// Looks for the firmware as free titles do before they play a sound.
void find_sound_firmware(void);
void read_side_by_side(void);
void share_a_file(void);
