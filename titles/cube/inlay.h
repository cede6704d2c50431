// The pattern on the cube's faces: raised bands that wind in quarter circles, worked out at start-up.
#pragma once

enum { INLAY_SIZE = 128 };

/// Two textures in VRAM.
typedef struct {
    const void* colors; ///< alpha says where the bands are
    const void* normals;
} Inlay;

Inlay create_inlay(void);
