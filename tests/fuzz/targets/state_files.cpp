// A saved state's file, and the machine state behind its compression, as far as the checks. states.cpp goes
// on from there.
// Watches: core/state/*.cpp gpu/snapshot.cpp base/compact.cpp
#include "core/state/container.h"
#include "fuzz/target.h"
#include "support/sandbox.h"
#include "support/states.h"
#include "support/titles.h"

using namespace core;

namespace {

struct StateFiles : FuzzTarget {
    StateFiles() {
        play_frames(*system, 15);
        furnish_services(*system);
    }

    Seeds seeds() override {
        const std::vector<u8> machine_state = *capture_machine_state(*system);
        // With whole memories, the file would be too long to fuzz.
        const std::vector<u8> memory(9);
        std::vector<u8> file = state_header(*system, StateRegions::compressed);
        for (const auto& part : {machine_state, memory, memory, memory, memory}) {
            const std::vector<u8> block = packed(part);
            base::append<u64>(file, block.size());
            file.insert(file.end(), block.begin(), block.end());
        }
        return {file, machine_state};
    }

    void feed(Input input) override {
        succeeded(load_state(*system, input));
        auto state = decode_machine_state(input);
        if (!succeeded(state)) return;
        promised(encode_machine_state(*state).ok(), "what was read can be written");
        succeeded(check_machine_state(*system, *state));
    }

    TempFolder folder;
    std::unique_ptr<System> system = boot_title("errands", {.data_dir = folder.path});
};

const Listed<StateFiles> listed("state_files");

} // namespace
