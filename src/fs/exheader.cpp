/*
 * Reads a title's memory layout and system permissions from its extended header. `parse_exheader`
 * cuts out the part from 0x200 on before it reads anything, because `read_system_control`, whose
 * fields end at 0x1D0, reports no status of its own. `read_access_control` then fills the rest of
 * the same `ExHeader` and asks for the status once, after its furthest read.
 */
#include "fs/exheader.h"

#include <bit>

#include "fs/region.h"

namespace fs {

namespace {

constexpr u64 access_control_offset = 0x200;
constexpr u64 dependency_slots = 48;
constexpr u64 service_slots = 34;
constexpr u64 descriptor_slots = 28;

/// A kernel descriptor's kind is the number of one bits that it begins with.
enum DescriptorKind { system_call_mask = 4, kernel_version = 6, handle_table_size = 7, kernel_flags = 8 };

ExHeader::Segment segment_at(Region& fields, u64 offset) {
    return {fields.at<u32>(offset), fields.at<u32>(offset + 4), fields.at<u32>(offset + 8)};
}

void read_system_control(ExHeader& header, Region fields) {
    header.title = fields.read_fixed_cstr(0x00, 8);
    const u8 flags = fields.at<u8>(exheader_flags_offset);
    header.code_compressed = bit(flags, 0);
    header.sd_application = bit(flags, 1);
    header.remaster_version = fields.at<u16>(0x0E);
    header.text = segment_at(fields, 0x10);
    header.stack_size = fields.at<u32>(0x1C);
    header.rodata = segment_at(fields, 0x20);
    header.data = segment_at(fields, 0x30);
    header.bss_size = fields.at<u32>(0x3C);
    // The slots fill 0x40 to 0x1C0, where the next field begins. A zero id marks an empty slot.
    for (u64 slot = 0; slot < dependency_slots; ++slot)
        if (const u64 id = fields.at<u64>(0x40 + 8 * slot)) header.dependencies.push_back(id);
    header.save_data_size = fields.at<u64>(0x1C0);
    header.jump_id = fields.at<u64>(0x1C8);
}

ExHeader::MemoryType memory_type_of(u32 stored) {
    switch (stored) {
    case 2: return ExHeader::MemoryType::system;
    case 3: return ExHeader::MemoryType::base;
    default: return ExHeader::MemoryType::application;
    }
}

// Stored 2 to 5 become 1 to 4 and all else becomes 0: 4 gives 3, which is 72 MiB, while 0, 1 and 6
// give 64 MiB.
u8 system_mode_of(u32 stored) {
    return stored >= 2 && stored <= 5 ? stored - 1 : 0;
}

// A kind that no word has leaves its default, such as 512 handles. When a kind occurs twice the
// later word wins, except that system call masks add up.
void read_kernel_descriptor(ExHeader& header, u32 word) {
    constexpr u32 calls_in_a_mask = 24;
    switch (std::countl_one(word)) {
    case system_call_mask:
        // 0xF2000003 begins with four ones and has index 2 in bits 24 to 26, so it allows calls 48
        // and 49. The highest index, 7, ends at 192, the size of the set.
        header.system_calls |= std::bitset<192>(bits(word, 0, calls_in_a_mask))
                               << calls_in_a_mask * bits(word, 24, 3);
        break;
    case kernel_version: header.kernel_version = bits(word, 0, 16); break;
    case handle_table_size: header.handle_table_size = bits(word, 0, 10); break;
    case kernel_flags:
        header.memory_type = memory_type_of(bits(word, 8, 4));
        header.shared_device_memory = bit(word, 6);
        break;
    default: break; // Interrupts, mappings and empty slots.
    }
}

FsResult<void> read_access_control(ExHeader& header, Region fields) {
    const u8 new_model_flags = fields.at<u8>(0x0C);
    header.new_model_flags = {bit(new_model_flags, 0), bit(new_model_flags, 1)};
    header.new_model_mode = bits(fields.at<u8>(0x0D), 0, 4);
    const u8 flags = fields.at<u8>(0x0E);
    header.ideal_processor = bits(flags, 0, 2);
    header.affinity_mask = bits(flags, 2, 2);
    header.system_mode = system_mode_of(bits(flags, 4, 4));
    for (u64 slot = 0; slot < service_slots; ++slot)
        if (auto name = fields.read_fixed_cstr(0x50 + 8 * slot, 8); !name.empty())
            header.services.push_back(name);
    for (u64 slot = 0; slot < descriptor_slots; ++slot)
        read_kernel_descriptor(header, fields.at<u32>(0x170 + 4 * slot));
    // The last descriptor ends at 0x1E0, beyond the fields read below, so this check covers them
    // too. A new field past that point has to be read before it.
    TRY(fields.status());

    header.program_id = fields.at<u64>(0x00);
    header.core_version = fields.at<u32>(0x08);
    header.priority = fields.at<u8>(0x0F);
    header.resource_limit_category = fields.at<u8>(0x16F);
    return {};
}

} // namespace

FsResult<ExHeader> parse_exheader(std::span<const u8> bytes) {
    const Region whole(bytes);
    const auto access_control = whole.from(access_control_offset);
    TRY(access_control);
    ExHeader header;
    read_system_control(header, whole);
    TRY(read_access_control(header, *access_control));
    return header;
}

} // namespace fs
