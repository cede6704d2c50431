#include "commands.h"
#include "fragments.h"
#include "vertices.h"

int main() {
    bench_vertices();
    bench_commands();
    bench_fragments();
}
