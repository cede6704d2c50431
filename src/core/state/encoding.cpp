// The machine state as one record. No other source file of the program includes the lists of fields.
#include "core/state/records/records.h"

namespace core {

namespace {

/// How much memory the decoded lists may take. One byte of input can stand for an element of a hundred bytes.
constexpr size_t max_decoded_size = 128 << 20;

/// A map from each fact's name to its bytes.
template <class A> void named_facts(A& a, auto& state) {
    std::map<std::string, std::conditional_t<A::reads, std::span<const u8>, std::vector<u8>>> facts;
    if constexpr (A::reads) a.map(facts, base::as::text, base::as::bytes);
    for_named_facts(state, [&](const char* name, auto fields) {
        if constexpr (A::reads) {
            const auto fact = facts.find(name);
            if (fact == facts.end()) return;
            base::CompactReader reader(fact->second, max_decoded_size);
            fields(reader);
            a.require(reader.ok());
        } else {
            base::CompactWriter writer;
            fields(writer);
            a.require(writer.ok());
            facts[name] = writer.finish().value_or({});
        }
    });
    if constexpr (!A::reads) a.map(facts, base::as::text, base::as::bytes);
}

constexpr auto machine_state = [](auto& a, auto& state) {
    std::apply([&](auto&... part) { (fields(a, part), ...); }, leading_parts(state.parts));
    a.seq(state.open_files);
    fields(a, state.parts.modules);
    fields(a, state.parts.ldr_ro);
    fields(a, state.gpu);
    fields(a, state.memory_map);
    fields(a, state.run_state);
    named_facts(a, state);
};

base::Result<std::vector<u8>> encode(const auto& state) {
    StateWriter writer(state.parts.kernel.handles);
    machine_state(writer, state);
    auto bytes = writer.finish();
    if (!bytes) return base::fail("the state could not be written, {}", bytes.error());
    if (bytes->size() > max_machine_state_size)
        return base::fail("the state could not be written, it is too large");
    return bytes;
}

} // namespace

base::Result<std::vector<u8>> encode_machine_state(const MachineStateView& state) {
    return encode(state);
}

base::Result<std::vector<u8>> encode_machine_state(const MachineState& state) {
    return encode(state);
}

base::Result<MachineState> decode_machine_state(std::span<const u8> bytes) {
    base::CompactReader reader(bytes, max_decoded_size);
    MachineState state;
    machine_state(reader, state);
    if (const auto read = reader.finish(); !read)
        return base::fail("the state could not be read, {}", read.error());
    return state;
}

} // namespace core
