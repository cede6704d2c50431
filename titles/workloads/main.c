// Runs the workloads and prints a line for each: its name and its checksum.
#include "workloads.h"

// clang-format off
#define FOR_EACH_WORKLOAD(X) \
    X(sorting) X(hashing) X(copying) X(transforms) X(switching) X(recursion) X(division) X(unwinding) \
    X(mixed) X(remainders) X(frame)
// clang-format on

#define DECLARE(name) u32 name##_arm(u32 seed), name##_thumb(u32 seed);
FOR_EACH_WORKLOAD(DECLARE)

#define LIST(name) {#name " arm", name##_arm}, {#name " thumb", name##_thumb},
static const struct {
    const char* name;
    u32 (*round)(u32 seed);
} workloads[] = {FOR_EACH_WORKLOAD(LIST)};

/// The benchmark finds this by its mark, in the program's file, and asks for many rounds of one workload.
static volatile struct {
    char mark[8];
    u32 first, count, rounds;
} request = {"request", 0, COUNT_OF(workloads), 1};

int main(void) {
    for (u32 index = request.first; index < request.first + request.count; ++index) {
        u32 sum = 1;
        for (u32 left = request.rounds; left > 0; --left) sum = mix(sum, workloads[index].round(sum));
        print("%s %08X\n", workloads[index].name, sum);
    }
    return 0;
}
