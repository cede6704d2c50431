#include "compute.h"

#ifdef TIMED_WORKLOAD

// One workload alone, long enough to be timed.
int main(void) {
    print("%08x\n", TIMED_WORKLOAD(TIMED_ROUNDS));
    return 0;
}

#else

enum { rounds = 8 };

static void print_checksums(const char* name, const Workloads* workloads) {
    print("%s integer %08x\n", name, workloads->integer(rounds));
    print("%s 64-bit %08x\n", name, workloads->wide(rounds));
    print("%s float %08x\n", name, workloads->floating(rounds));
}

int main(void) {
    print_checksums("ARM", &arm_workloads);
    print_checksums("Thumb", &thumb_workloads);
    print("media %08x\n", media_checksum(rounds));
    print("exclusive %08x\n", exclusive_checksum(rounds));
    print("vectors %08x\n", vector_checksum(rounds));
    return 0;
}

#endif
