// What the console does with a saved state that it accepts. The input is a series of steps: changes to a
// sound state, of which those are left out that would get it refused, and calls that its title makes after
// the load.
// Watches: core/*.cpp core/@(kernel|ipc|cro|services)/**/*.cpp memory/!(map).cpp gpu/shader/unit.cpp
// Watches: core/state/@(check|machine_state|open_files).cpp gpu/@(gpu|screens|memory_view).cpp
// Watches: gpu/@(command|transfer|draw)/*.cpp
#include <random>

#include "base/hash.h"
#include "core/console.h"
#include "core/state/regions.h"
#include "fuzz/target.h"
#include "support/sandbox.h"
#include "support/state_damage.h"
#include "support/states.h"
#include "support/titles.h"

using namespace core;

namespace {

using Bytes = std::vector<u8>;

struct Step {
    enum Kind : u8 {
        extreme,
        number,
        overwrite,
        fill_in,
        take_out,
        request,
        system_call,
        scatter,
        kind_count
    };

    /// Divided by `kind_count`, it also says how many bytes of the value count.
    u8 kind;
    /// A record, or a service.
    u8 where;
    /// An offset into the record, a command or a system call.
    u16 at;
    /// A number, bytes, or a call's arguments.
    std::array<u8, 8> value{};
};

/// The services of which a state keeps something.
constexpr std::string_view services[] = {"srv:",    "APT:U",  "gsp::Gpu", "hid:USER", "fs:USER", "dsp::DSP",
                                         "ir:USER", "ir:rst", "y2r:u",    "nfc:u",    "cecd:u",  "boss:U",
                                         "cam:u",   "mic:u",  "nwm::UDS", "dlp:SRVR", "ldr:ro"};

/// The fuzzer changes a byte or two at a time. In a `scatter` step, which stands for many others, that makes
/// many new trials.
std::vector<Step> steps_of(Input input) {
    constexpr size_t max_steps = 16, scattered = 18;
    std::vector<Step> steps;
    for (base::ByteReader reader(input); reader.remaining() >= sizeof(Step) && steps.size() < max_steps;) {
        const Input bytes = reader.take(sizeof(Step));
        steps.push_back(base::load<Step>(bytes.data()));
        if (steps.back().kind % Step::kind_count != Step::scatter) continue;
        std::mt19937_64 random(base::fnv1a(bytes));
        for (size_t i = 0; i < scattered; ++i) {
            const u8 kind = std::array<u8, 3>{Step::extreme, Step::request, u8(random())}[i % 3];
            steps.push_back(
                {kind, u8(random()), u16(random()), std::bit_cast<decltype(Step::value)>(random())});
        }
    }
    return steps;
}

/// The state after the step's change, or nothing when the step changes none.
std::optional<Bytes> changed(Bytes state, size_t at, const Step& step) {
    constexpr u64 extremes[] = {0,   1,      2,         3,        4,          17,        127,
                                255, 0xFFFF, INT32_MAX, 1u << 31, UINT32_MAX, INT64_MAX, UINT64_MAX};
    const size_t count = 1 + step.kind / Step::kind_count % 8;
    if (at + count > state.size()) return std::nullopt;
    const auto place = state.begin() + at;
    switch (step.kind % Step::kind_count) {
    case Step::extreme: replace_number(state, at, extremes[step.value[0] % std::size(extremes)]); break;
    case Step::number:
        replace_number(state, at, base::load<u64>(step.value.data()) >> (64 - 8 * count));
        break;
    case Step::overwrite: std::copy_n(step.value.begin(), count, place); break;
    // These two fill and empty an optional value, or a list of one element.
    case Step::fill_in:
        *place = 1;
        state.insert(place + 1, step.value.begin(), step.value.begin() + count);
        break;
    case Step::take_out:
        *place = 0;
        state.erase(place + 1, place + count);
        break;
    default: return std::nullopt;
    }
    return state;
}

/// Makes the step's call, if it is one, as the first thread that gets to run.
void call(System& system, const Step& step) {
    const u8 kind = step.kind % Step::kind_count;
    if (kind != Step::request && kind != Step::system_call) return;
    for (int slices = 0; slices < 8 && !system.kernel.current; ++slices) run_slice(system, std::nullopt);
    if (!system.kernel.current) return;
    // Afterwards, the title goes on as if it had not made the call.
    const auto registers = system.cpu.r;

    // Most bytes become small numbers, which mean something more often than random words do. The highest
    // become -1 or an address on the stack.
    std::array<u32, 8> arguments;
    std::ranges::transform(step.value, arguments.begin(), [&](u8 byte) {
        return byte == 0xFF ? ~0u : byte >= 0xF0 ? system.cpu.r[cpu::reg_sp] - 0x100 : byte;
    });
    if (kind == Step::request) {
        const u32 tls = system.kernel.threads[*system.kernel.current].tls_address;
        const u32 words = CommandBuffer{system.memory, tls}.address();
        const std::string_view service = services[step.where % std::size(services)];
        const u32 first_command = service == "fs:USER" ? 0x800 : 0;
        write_word(system.memory, words, 0, (first_command + step.at % 0x48) << 16);
        for (u32 i = 0; i < arguments.size(); ++i) write_word(system.memory, words, 1 + i, arguments[i]);
        dispatch_ipc(system, IpcTarget{service});
    } else {
        std::ranges::copy(arguments, system.cpu.r.begin());
        dispatch_svc(system, step.at % 0x80);
    }
    system.cpu.r = registers;
    reschedule(system);
}

/// The title's loops would take a second for each frame here, so most of their time is skipped.
void hurry_through_frame(System& system) {
    constexpr int rounds = 2, slices_in_round = 20;
    for (int round = 0; round < rounds; ++round) {
        for (int slice = 0; slice < slices_in_round; ++slice) run_slice(system, system.clocks.next_frame_end);
        system.cpu.cycles += frame_cycles / rounds + 1;
    }
    run_frame(system);
}

struct States : FuzzTarget {
    States() {
        // The title draws in its fortieth frame, which is to be the first after the load.
        while (printed_text(*system).find("frame 30") == std::string::npos) run_frame(*system);
        run_frames(*system, 9);
        furnish_services(*system);
        sound = *capture_machine_state(*system);
        records = record_places(sound);
        const Bytes zeros(memory::page_size);
        for (const std::span<u8> region : regions_of(system->memory.physical))
            for (u8* page = region.data(); page != std::to_address(region.end()); page += zeros.size())
                if (std::memcmp(page, zeros.data(), zeros.size()) != 0)
                    used_pages.emplace_back(page, Bytes(page, page + zeros.size()));
    }

    Seeds seeds() override {
        Seeds seeds(3);
        for (u8 i = 0; i < seeds.size(); ++i) base::append(seeds[i], Step{Step::scatter, i});
        return seeds;
    }

    /// Applies the changes from the last place to the first, so that none moves the place of another.
    std::optional<MachineState> damaged(std::span<const Step> steps) const {
        std::multimap<size_t, std::pair<Step, RecordPlace>, std::greater<>> by_place;
        for (const Step& step : steps) {
            const RecordPlace record = records[step.where % records.size()];
            by_place.emplace(record.start + step.at % record.size, std::pair(step, record));
        }
        Bytes bytes = sound;
        std::optional<MachineState> accepted;
        for (const auto& [at, change] : by_place) {
            const auto& [step, record] = change;
            auto trial = changed(bytes, at, step);
            if (!trial) continue;
            mend_length(*trial, record, trial->size() - bytes.size());
            auto state = decode_machine_state(*trial);
            if (!succeeded(state) || !succeeded(check_machine_state(*system, *state))) continue;
            bytes = std::move(*trial);
            accepted = std::move(*state);
        }
        return accepted;
    }

    void feed(Input input) override {
        const std::vector<Step> steps = steps_of(input);
        auto state = damaged(steps);
        if (!state) return;
        // Only the pages that are in use are put back: a load compares all of the four memories, which would
        // take longer than the rest.
        for (const auto& [page, saved] : used_pages) std::memcpy(page, saved.data(), saved.size());
        restore_machine_state(*system, std::move(*state));

        for (const Step& step : steps) call(*system, step);
        keyboard_applet_answer(*system, "text", 2);
        for (int frame = 0; frame < 2; ++frame) hurry_through_frame(*system);
        take_samples(*system);
        succeeded(capture_machine_state(*system));
    }

    TempFolder folder;
    std::unique_ptr<System> system = boot_title("errands", {.data_dir = folder.path});
    Bytes sound;
    std::vector<RecordPlace> records;
    std::vector<std::pair<u8*, Bytes>> used_pages;
};

const Listed<States> listed("states");

} // namespace
