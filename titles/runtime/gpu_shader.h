// The few instructions that our vertex programs need, as constants for a `GpuProgram`. An instruction names
// its descriptor by number; only its first source can be a uniform.
#pragma once

#define INPUT(n) (n)
#define OUTPUT(n) (n)
#define TEMPORARY(n) (0x10 + (n))
#define UNIFORM(n) (0x20 + (n))

#define INSTRUCTION(opcode, to, a, b, descriptor)                                                            \
    ((opcode) << 26 | (to) << 21 | (a) << 12 | (b) << 7 | (descriptor))
#define DOT(to, a, b, descriptor) INSTRUCTION(0x02u, to, a, b, descriptor)
#define MOVE(to, a, descriptor) INSTRUCTION(0x13u, to, a, 0, descriptor)
#define END INSTRUCTION(0x22u, 0, 0, 0, 0)

/// The numbers of `COMMON_DESCRIPTORS`: which components are written, and from what.
enum { TO_X, TO_Y, TO_Z, TO_W, TO_ALL, NEGATED };

#define DESCRIPTOR(mask) (0x1Bu << 14 | 0x1Bu << 5 | (mask))
#define COMMON_DESCRIPTORS                                                                                   \
    DESCRIPTOR(8), DESCRIPTOR(4), DESCRIPTOR(2), DESCRIPTOR(1), DESCRIPTOR(15), DESCRIPTOR(15) | 0x10

/// The matrix whose rows are the four uniforms from `first` on, times a vector.
#define TRANSFORM(to, first, vector)                                                                         \
    DOT(to, UNIFORM(first), vector, TO_X), DOT(to, UNIFORM(first + 1), vector, TO_Y),                        \
        DOT(to, UNIFORM(first + 2), vector, TO_Z), DOT(to, UNIFORM(first + 3), vector, TO_W)
