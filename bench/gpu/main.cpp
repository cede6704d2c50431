#include "base/machine.h"
#include "commands.h"
#include "fragments.h"
#include "vertices.h"

int main() {
    base::keep_freed_memory();
    bench_vertices();
    bench_commands();
    bench_fragments();
}
