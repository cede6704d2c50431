// A scene that is drawn twice: by our GPU, through command lists, and by Mesa's OpenGL. A test sets up each
// side in its own terms, draws on both and compares the pictures.
#pragma once

#define GL_GLEXT_PROTOTYPES
#include <GL/osmesa.h>

#include "support/raster_scene.h"

class MesaScene : public RasterScene {
public:
    /// The picture is a grid of this many cells each way, so that it can hold many settings side by side.
    static constexpr u32 grid = 16;

    /// Both pictures start as the same noise, with depth 1 and stencil 0.
    MesaScene();
    MesaScene(const MesaScene&) = delete;
    ~MesaScene();

    /// Sets a texture on both sides, with the filters and wrap modes of `parameters`.
    void set_textures(u32 unit, u32 side, std::span<const u32> texels, u32 parameters);

    /// A quad of random vertices that fills a cell, with perspective.
    std::vector<gpu::ShadedVertex> cell(u32 number);

    /// The vertices are moved onto our grid of sixteenths first; Mesa's is finer.
    void draw_both(std::vector<gpu::ShadedVertex> vertices);

    /// Passes when under 0.1 % of the pixels differ by more than `tolerance` in a channel.
    void check_pictures(std::string_view name, i32 tolerance = 2);

    SceneRandom random{1};

private:
    std::vector<u32> mesa_pixels; ///< the bottom row first
    OSMesaContext context;
};
