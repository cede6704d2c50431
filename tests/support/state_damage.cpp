/*
 * Finds single records in an encoded machine state and rewrites compact numbers in it.
 * `record_places` decodes the state, encodes each record again on its own and searches the state
 * for those bytes. `mend_length` passes a new length to `replace_number`, which may change the
 * size of the state, so that places after it shift.
 */
#include "support/state_damage.h"

#include "core/state/records/records.h"

using namespace core;

std::vector<RecordPlace> record_places(std::span<const u8> machine_state) {
    std::vector<RecordPlace> places;
    const MachineState state = *decode_machine_state(machine_state);
    const auto aim_at = [&]<class Each = base::as::Record>(const auto& record, Each each = {}) {
        StateWriter writer(state.parts.kernel.handles);
        each(writer, record);
        const std::vector<u8> bytes = *writer.finish();
        // The first match counts. With no match `start` is the size of the state.
        const size_t start = std::ranges::search(machine_state, bytes).begin() - machine_state.begin();
        places.push_back({start, bytes.size()});
    };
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
    for_named_facts(state, [&](std::string_view name, auto fields) {
        const auto fact = *base::encode_compact(0, [&](auto& writer, auto&) { fields(writer); });
        aim_at(std::pair(name, fact), base::as::pair(base::as::text, base::as::bytes));
        // The pair is one length byte, the name, a length and the fact. At 100, a name of 3
        // letters and a fact of 20 bytes put the second length at 104 and the fact at 105.
        const auto [start, size, none] = places.back();
        places.back() = {start + size - fact.size(), fact.size(), start + 1 + name.size()};
        if (fact.empty()) places.pop_back();
    });
    return places;
}

void mend_length(std::vector<u8>& machine_state, const RecordPlace& record, size_t growth) {
    // Without a saved length, `value_or` gives the size and so returns here too.
    if (record.length_at.value_or(machine_state.size()) >= machine_state.size()) return;
    u64 length = 0;
    base::CompactReader(std::span(machine_state).subspan(*record.length_at)).u64(length);
    replace_number(machine_state, *record.length_at, length + growth);
}

void replace_number(std::vector<u8>& machine_state, size_t at, u64 number) {
    const auto goes_on = [](u8 byte) { return byte >= 0x80; };
    // `at` may be any byte of the number. A byte of 0x80 or more says that another follows, so the
    // start is found by going back over such bytes.
    auto first = machine_state.begin() + at, end = first;
    while (first != machine_state.begin() && goes_on(first[-1])) --first;
    while (end != machine_state.end() && goes_on(*end++)) {
    }
    const std::vector<u8> bytes = *base::encode_compact(number, base::as::u64);
    machine_state.insert(machine_state.erase(first, end), bytes.begin(), bytes.end());
}
