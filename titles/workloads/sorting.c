// Quicksort: loads, stores, and branches that cannot be predicted.
#include "workloads.h"

static i32 values[128];

static void insertion_sort(i32* first, i32* end) {
    for (i32* next = first + 1; next < end; ++next) {
        const i32 value = *next;
        i32* hole = next;
        for (; hole > first && hole[-1] > value; --hole) *hole = hole[-1];
        *hole = value;
    }
}

static void quicksort(i32* first, i32* end) {
    while (end - first > 8) {
        const i32 pivot = first[(end - first) / 2];
        i32 *left = first, *right = end - 1;
        while (left <= right) {
            while (*left < pivot) ++left;
            while (*right > pivot) --right;
            if (left > right) break;
            const i32 held = *left;
            *left++ = *right;
            *right-- = held;
        }
        quicksort(first, right + 1);
        first = left;
    }
    insertion_sort(first, end);
}

u32 OWN(sorting)(u32 seed) {
    for (u32 i = 0; i < COUNT_OF(values); ++i) values[i] = (i32)next_random(&seed) >> 12;
    quicksort(values, values + COUNT_OF(values));
    u32 sum = 0;
    for (u32 i = 0; i < COUNT_OF(values); ++i) sum = mix(sum, values[i]);
    return sum;
}
