// The colour converter, "y2r:u".
#pragma once

#include "ipc.h"

enum { Y2R_YUYV = 4, Y2R_RGB32 = 0 };
enum { Y2R_Y, Y2R_U, Y2R_V, Y2R_INTERLEAVED, Y2R_OUTPUT, Y2R_TRANSFER_COUNT };

typedef struct {
    u32 address;
    u16 unit, gap;
} Y2rTransfer;

typedef struct {
    /// The service takes these twelve bytes as they are.
    u8 input_format, output_format, rotation, in_tiles;
    u16 width, height, standard_coefficients, alpha;
    /// All zero for the standard ones.
    i16 coefficients[8];
    Y2rTransfer transfers[Y2R_TRANSFER_COUNT];
} Y2rJob;

/// Returns when the converter has signalled its end.
void y2r_convert(const Y2rJob* job);
