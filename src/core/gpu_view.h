// The running title's memory as the GPU sees it.
#pragma once

#include "gpu/memory_view.h"

struct System;

GpuMemoryView gpu_view(System&);
