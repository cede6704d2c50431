#include "scenes.h"

int main(void) {
    use_save_data();
    list_contents();
    copy_system_archives();
    read_side_by_side();
    return 0;
}
