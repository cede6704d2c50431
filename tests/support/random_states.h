// Random settings of the registers, for comparing two ways to draw.
#pragma once

#include "support/raster_scene.h"

void randomize(gpu::Registers& registers, SceneRandom& random, u32 first, u32 last);

/// Textures, lighting, combiners, tests, blending and the buffers' formats, all such that most draws show
/// something. The textures lie in the first 32 KiB from `RasterScene::texture_offset(0)`.
void randomize_fragment_state(gpu::Registers& registers, SceneRandom& random);
