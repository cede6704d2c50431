// What every title of ours starts with: number types, printing, and the few C library functions that the
// compiler counts on. A title is `int main(void)`; returning ends the process.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

typedef uint8_t u8;
typedef uint16_t u16;
typedef uint32_t u32;
typedef uint64_t u64;
typedef int8_t i8;
typedef int16_t i16;
typedef int32_t i32;
typedef int64_t i64;

#define COUNT_OF(array) (sizeof(array) / sizeof((array)[0]))

/// One piece of debug text, of 255 bytes at most. Knows %s, %c, %d, %u, %x and %X, with a width, a leading 0
/// and "ll".
void print(const char* format, ...);

void* memcpy(void* to, const void* from, size_t size);
void* memmove(void* to, const void* from, size_t size);
void* memset(void* to, int byte, size_t size);
int memcmp(const void* left, const void* right, size_t size);
size_t strlen(const char* text);

// These two come from the system that the title is linked for: on_console.c or on_linux.c.
void write_text(const char* text, size_t size);
_Noreturn void exit(int status);
