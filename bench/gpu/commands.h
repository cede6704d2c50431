// How fast command lists are read and frames transferred, against doing it a value or a pixel at a time.
#pragma once

void bench_commands();
