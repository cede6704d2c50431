// A GPU and its memory, with nothing set up: VRAM and the first 4 MiB of the linear heap are mapped, and one
// page that is neither.
#pragma once

#include "gpu/gpu.h"
#include "support/command_list_builder.h"

struct BareGpu {
    static constexpr u32 heap = 0x14000000, heap_size = 0x400000;
    static constexpr u32 elsewhere = 0x08000000;

    BareGpu() {
        const auto map = [&](u32 address, u32 physical, u32 size) {
            memory.map_physical(address, physical, size, memory::permission::read_write,
                                memory::MemoryState::Static);
        };
        map(memory::vram_virtual_base, memory::vram_base, memory::vram_size);
        map(heap, memory::fcram_base, heap_size);
        map(elsewhere, memory::fcram_base + heap_size, memory::page_size);
    }

    void run(const CommandListBuilder& list) { list.run(gpu, view); }

    template <class T> void put(u32 address, const std::vector<T>& values) {
        memory.write_bytes(address, {reinterpret_cast<const u8*>(values.data()), values.size() * sizeof(T)});
    }

    std::vector<u8> bytes(u32 address, size_t size) {
        std::vector<u8> result(size);
        memory.read_bytes(address, result);
        return result;
    }

    memory::Memory memory;
    gpu::GpuMemoryView view{memory, heap};
    gpu::Gpu gpu;
};
