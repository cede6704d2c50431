// How fast fragments are drawn, for each width of vectors and on all cores, against the plain rasterizer.
#pragma once

void bench_fragments();
