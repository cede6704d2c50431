// The workloads that are plain C. A file defines WORKLOADS as the name of their table and includes this one.
#include "compute.h"

enum { array_size = 200, sieve_size = 1000, program_size = 300 };

static u32 crc32(const u8* bytes, size_t size) {
    u32 crc = 0xFFFFFFFF;
    for (size_t i = 0; i < size; i++) {
        crc ^= bytes[i];
        for (int step = 0; step < 8; step++) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

static void quicksort(i16* values, int count) {
    if (count < 2) return;
    const i16 pivot = values[count / 2];
    int left = 0;
    int right = count - 1;
    for (;; left++, right--) {
        while (values[left] < pivot) left++;
        while (values[right] > pivot) right--;
        if (left >= right) break;
        const i16 moved = values[left];
        values[left] = values[right];
        values[right] = moved;
    }
    quicksort(values, left);
    quicksort(values + left, count - left);
}

static u32 count_primes(u32 limit) {
    u8 composite[sieve_size] = {0};
    u32 count = 0;
    for (u32 number = 2; number < limit; number++) {
        if (composite[number]) continue;
        count++;
        for (u32 multiple = number * number; multiple < limit; multiple += number) composite[multiple] = 1;
    }
    return count;
}

/// A jump table, with divisions and shifts by a register behind it.
static u32 run_program(const i8* program, size_t size) {
    u32 value = 1;
    for (size_t i = 0; i + 1 < size; i += 2) {
        const i32 operand = program[i + 1];
        switch (program[i] & 7) {
        case 0: value += operand; break;
        case 1: value *= operand | 1; break;
        case 2: value ^= value << (operand & 31); break;
        case 3: value -= (i32)value >> (operand & 31); break;
        case 4: value += value / ((u32)operand | 1); break;
        case 5: value ^= (i32)(value >> 1) % (operand | 1); break;
        case 6: value += __builtin_clz(value | 1); break;
        case 7: value = __builtin_bswap32(value); break;
        }
    }
    return value;
}

static u32 integer(u32 rounds) {
    u32 state = 1;
    u32 sum = 0;
    while (rounds--) {
        i16 values[array_size];
        for (int i = 0; i < array_size; i++) values[i] = (i16)next_random(&state);
        sum = mix(sum, run_program((const i8*)values, program_size));
        quicksort(values, array_size);
        sum = mix(sum, crc32((const u8*)values, sizeof values));
        sum = mix(sum, count_primes(sieve_size - next_random(&state) % 100));
    }
    return sum;
}

static u32 wide(u32 rounds) {
    u32 state = 2;
    u32 sum = 0;
    u64 value = 1;
    for (u32 i = 0; i < rounds * 40; i++) {
        const u32 word = next_random(&state);
        value = value * 6364136223846793005ull + word;
        const i64 product = (i64)(i32)word * (i32)value;
        sum = mix_wide(sum, value / (word | 1));
        sum = mix_wide(sum, (i64)value % (product | 1));
        sum = mix_wide(sum, (value << (word & 63)) - (u64)(product >> (word >> 26)));
        sum = mix(sum, (product < (i64)value) + 2 * ((u64)product < value));
    }
    return sum;
}

static u32 escape_time(double x, double y) {
    double real = 0;
    double imaginary = 0;
    u32 steps = 0;
    for (; steps < 24 && real * real + imaginary * imaginary <= 4; steps++) {
        const double next = real * real - imaginary * imaginary + x;
        imaginary = 2 * real * imaginary + y;
        real = next;
    }
    return steps;
}

static void transform(float vector[4], const float matrix[4][4]) {
    float result[4] = {0};
    for (int row = 0; row < 4; row++) {
        for (int column = 0; column < 4; column++) result[row] += matrix[row][column] * vector[column];
    }
    for (int row = 0; row < 4; row++) vector[row] = result[row] / (1 + __builtin_fabsf(result[3 - row]));
}

static u32 floating(u32 rounds) {
    u32 state = 3;
    u32 sum = 0;
    while (rounds--) {
        float matrix[4][4];
        for (int i = 0; i < 16; i++) matrix[i / 4][i % 4] = (float)(i32)next_random(&state) * 0x1p-30f;
        float vector[4] = {1, -2, 0.5f, 3};
        for (int i = 0; i < 12; i++) {
            transform(vector, matrix);
            const double ratio = vector[0] / (next_random(&state) * 0x1p-32 + 1);
            sum = mix_double(mix_float(sum, -(vector[1] * (float)ratio)), ratio);
            sum = mix(sum, (i32)(vector[2] * 1000) + (u32)(ratio * ratio * 100));
            sum = mix(sum, escape_time(matrix[i / 4][i % 4] / 2, matrix[3][i % 4] / 3));
        }
    }
    return sum;
}

const Workloads WORKLOADS = {integer, wide, floating};
