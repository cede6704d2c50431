#include "core/gpu_view.h"

#include "core/system.h"

GpuMemoryView gpu_view(System& system) {
    return {system.memory, system.kernel.linear_base};
}
