#include "scenes.h"

int main(void) {
    use_save_data();
    list_contents();
    copy_system_archives();
    find_sound_firmware();
    read_side_by_side();
    share_a_file();
    return 0;
}
