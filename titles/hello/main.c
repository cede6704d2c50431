// The smallest title: it says one line and ends.
#include "runtime.h"

int main(void) {
    print("Hello from the console, %d screens ready.\n", 2);
    return 0;
}
