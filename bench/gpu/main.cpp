#include "fragments.h"

int main() {
    bench_fragments();
}
