// What drawing keeps from one draw to the next. `Gpu` holds it; all of it can be made again from registers
// and guest memory, so none of it is saved.
#pragma once

#include <vector>

#include "gpu/raster/combiners.h"
#include "gpu/raster/lighting_config.h"
#include "gpu/raster/output_map.h"
#include "gpu/raster/texture_cache.h"

struct RasterState {
    CombinerCache combiner_cache;
    LightingCache lighting_cache;
    OutputMapCache output_map_cache;
    TextureCache texture_cache;
    std::vector<u32> index_scratch;
};
