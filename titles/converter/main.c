// Runs the colour converter on the SD card's "/jobs". Their addresses count from the start of "/memory",
// which is saved again with the results in it.
#include "sd.h"
#include "y2r.h"

int main(void) {
    u32 jobs_size, memory_size;
    Y2rJob* const jobs = sd_load("/jobs", &jobs_size);
    void* const memory = sd_load("/memory", &memory_size);

    for (Y2rJob* job = jobs; job < jobs + jobs_size / sizeof *job; ++job) {
        for (u32 i = 0; i < Y2R_TRANSFER_COUNT; ++i) job->transfers[i].address += (u32)memory;
        y2r_convert(job);
    }
    sd_save("/memory", memory, memory_size);
    return 0;
}
