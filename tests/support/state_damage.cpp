#include "support/state_damage.h"

#include "core/state/records/records.h"

using namespace core;

std::vector<RecordPlace> record_places(std::span<const u8> machine_state) {
    std::vector<RecordPlace> places;
    const auto aim_at = [&](const auto& record, auto... encoding) {
        const std::vector<u8> bytes = *base::encode_compact(record, encoding...);
        const size_t start = std::ranges::search(machine_state, bytes).begin() - machine_state.begin();
        places.push_back({start, bytes.size()});
    };
    const MachineState state = *decode_machine_state(machine_state);
    std::apply([&](const auto&... part) { (aim_at(part), ...); }, leading_parts(state.parts));
    for (const ThreadRecord& thread : state.parts.kernel.threads) aim_at(thread);
    aim_at(state.parts.dsp.voices[1]);
    aim_at(state.parts.dsp.voices.back());
    aim_at(state.open_files, base::as::seq());
    aim_at(state.parts.modules);
    aim_at(state.parts.ldr_ro);
    aim_at(state.gpu);
    aim_at(state.gpu.registers, base::as::seq(base::as::u32));
    aim_at(state.gpu.vertex_unit);
    aim_at(state.gpu.screens, base::as::array());
    aim_at(state.memory_map);
    aim_at(state.run_state);
    return places;
}

void replace_number(std::vector<u8>& machine_state, size_t at, u64 number) {
    const auto goes_on = [](u8 byte) { return byte >= 0x80; };
    auto first = machine_state.begin() + at, end = first;
    while (first != machine_state.begin() && goes_on(first[-1])) --first;
    while (end != machine_state.end() && goes_on(*end++)) {
    }
    const std::vector<u8> bytes = *base::encode_compact(number, base::as::u64);
    machine_state.insert(machine_state.erase(first, end), bytes.begin(), bytes.end());
}
