// How fast vertices are shaded, for each batch kernel and on all cores, against the interpreter.
#pragma once

void bench_vertices();
