/*
 * Plain byte-by-byte versions of the C library's memory and string functions.
 */
#include "runtime.h"

void* memcpy(void* to, const void* from, size_t size) {
    u8* out = to;
    const u8* in = from;
    while (size--) *out++ = *in++;
    return to;
}

/* Copying upwards suits a target below its source. For one above it the loop runs down from the
   last byte, so that overlapping bytes are read before they are overwritten. */
void* memmove(void* to, const void* from, size_t size) {
    if ((uintptr_t)to <= (uintptr_t)from) return memcpy(to, from, size);
    while (size--) ((u8*)to)[size] = ((const u8*)from)[size];
    return to;
}

void* memset(void* to, int byte, size_t size) {
    u8* out = to;
    while (size--) *out++ = (u8)byte;
    return to;
}

int memcmp(const void* left, const void* right, size_t size) {
    const u8 *a = left, *b = right;
    for (; size--; ++a, ++b)
        if (*a != *b) return *a - *b;
    return 0;
}

size_t strlen(const char* text) {
    size_t length = 0;
    while (text[length]) ++length;
    return length;
}
