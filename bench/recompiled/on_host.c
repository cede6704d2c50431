// Output for a title that is compiled for the computer itself.
#include <stdio.h>

void write_text(const char* text, size_t size) {
    fwrite(text, 1, size, stdout);
}
