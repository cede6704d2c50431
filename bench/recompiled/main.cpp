// The workloads of titles/workloads, run four ways: compiled for this computer, under qemu-arm, in the
// interpreter, and as the translated code of a first build. Then the same code on the whole console
// (console.h), and the pace of the recompiler itself.
//     bench_recompiled [COMPILER [FILTER]]      FILTER is part of a workload's name, or "calls"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>

#include <fmt/format.h>
#include <sys/resource.h>

#include "base/files.h"
#include "base/process.h"
#include "console.h"
#include "support/bare_program.h"

namespace {

constexpr std::string_view title = "workloads";
/// In seconds. qemu-arm's start-up, which is taken off, varies by more than a short run takes.
constexpr f64 shortest_run = 0.02;
constexpr f64 shortest_qemu_run = 0.15;
constexpr int repeats = 3;
/// About as often as the console's timers cut a run.
constexpr i32 slice = 100'000;

/// As titles/workloads/main.c has it.
struct Request {
    char mark[8] = "request";
    u32 first = 0;
    u32 count = 1;
    u32 rounds = 0;
};

struct Timed {
    f64 seconds = 0;
    std::string output;
};

void place(const Request& request, std::span<u8> bytes) {
    const auto mark =
        std::search(bytes.begin(), bytes.end(), std::begin(request.mark), std::end(request.mark));
    std::memcpy(&*mark, &request, sizeof request);
}

/// The processor time of this process and its finished children, which other programs disturb less than the
/// time on the clock.
f64 processor_seconds() {
    f64 seconds = 0;
    for (const auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        rusage usage{};
        getrusage(who, &usage);
        for (const timeval time : {usage.ru_utime, usage.ru_stime})
            seconds += time.tv_sec + time.tv_usec / 1e6;
    }
    return seconds;
}

template <class Work> f64 seconds_of(Work work) {
    const f64 start = processor_seconds();
    work();
    return processor_seconds() - start;
}

std::string output_of(const base::Command& command) {
    const auto finished = base::run_process(command);
    if (!finished || !finished->succeeded())
        throw std::runtime_error(
            fmt::format("{} failed\n{}", command.program.string(), finished ? finished->errors : ""));
    return finished->output;
}

/// A program in a process of its own, with the time of its start-up taken off.
class ChildProgram {
public:
    ChildProgram(const std::filesystem::path& original, std::vector<std::string> launcher)
        : bytes(*base::read_file(original)), path(folder / "program") {
        std::filesystem::copy_file(original, path);
        launcher.push_back(path);
        command = {launcher.front(), {launcher.begin() + 1, launcher.end()}};
        start_up = std::min({run({}).seconds, run({}).seconds, run({}).seconds});
    }

    Timed run(const Request& request) {
        place(request, bytes);
        if (!base::write_file(path, bytes)) throw std::runtime_error("could not write " + path.string());
        Timed timed;
        timed.seconds = seconds_of([&] { timed.output = output_of(command); }) - start_up;
        return timed;
    }

private:
    TempFolder folder;
    std::vector<u8> bytes;
    std::filesystem::path path;
    base::Command command;
    f64 start_up = 0;
};

std::filesystem::path compile_for_host(const TempFolder& folder) {
    const std::vector<std::string> options = {"-O2", "-s", "-ffp-contract=off",
                                              "-I" + source_file("titles/runtime").string()};
    std::vector<std::string> link = options;
    for (const auto& source : std::vector(*base::list_folder(source_file("titles/workloads")))) {
        if (source.extension() != ".c" || source.stem() == "main") continue;
        for (const auto& [own, other] : {std::pair("arm", "thumb"), std::pair("thumb", "arm")}) {
            link.push_back(folder / fmt::format("{}_{}.o", source.stem().string(), own));
            std::vector<std::string> args = options;
            args.insert(args.end(),
                        {fmt::format("-DVARIANT={}", own), fmt::format("-DOTHER_VARIANT={}", other), "-c",
                         source, "-o", link.back()});
            output_of({"gcc", args});
        }
    }
    link.insert(link.end(), {source_file("titles/workloads/main.c"), source_file("titles/runtime/print.c"),
                             source_file("bench/recompiled/on_host.c"), "-o", folder / "workloads"});
    output_of({"gcc", link});
    return folder / "workloads";
}

/// Runs the request in the guest, interpreted if `code` is null.
Timed run_guest(const Request& request, const contract::LoadedCode* code) {
    BareProgram program(title);
    place(request, program.writable_bytes());
    const f64 seconds = seconds_of([&] {
        if (code)
            program.run_native(*code, slice);
        else
            program.interpret();
    });
    return {seconds, program.output};
}

using Way = std::function<Timed(const Request&)>;

struct Ways {
    Way host, qemu, interpreter, translated;
};

/// The best of a few runs that are long enough to time.
f64 seconds_per_round(const Way& way, u32 index, f64 shortest = shortest_run) {
    Request request{.first = index, .rounds = 16};
    // Twice, since one slow start of a process would pass for a long run.
    while (way(request).seconds < shortest || way(request).seconds < shortest) request.rounds *= 2;
    f64 best = way(request).seconds;
    for (int i = 1; i < repeats; ++i) best = std::min(best, way(request).seconds);
    return best / request.rounds;
}

/// Times as multiples of the computer's own.
struct Ratios {
    f64 qemu = 1;
    f64 interpreter = 1;
    f64 translated = 1;
};

Ratios measure(u32 index, std::string_view name, const Ways& ways) {
    const Request sample{.first = index, .rounds = 50};
    for (const Way& way : {ways.qemu, ways.interpreter, ways.translated}) {
        if (way(sample).output != ways.host(sample).output)
            throw std::runtime_error(fmt::format("the checksums of {} differ", name));
    }
    const f64 host = seconds_per_round(ways.host, index);
    const Ratios ratios{seconds_per_round(ways.qemu, index, shortest_qemu_run) / host,
                        seconds_per_round(ways.interpreter, index) / host,
                        seconds_per_round(ways.translated, index) / host};
    fmt::print("{:18}{:9.2f} us{:11.1f}{:13.1f}{:12.2f}\n", name, host * 1e6, ratios.qemu, ratios.interpreter,
               ratios.translated);
    return ratios;
}

/// The guest does in software what the computer has an instruction for, so the two run different algorithms.
bool lacks_instruction(std::string_view name) {
    return name.starts_with("division") || name.starts_with("remainders") || name == "transforms thumb" ||
           name == "frame thumb";
}

void print_means(std::string_view label, std::span<const Ratios> rows) {
    if (rows.empty()) return;
    const auto mean = [&](f64 Ratios::*column) {
        f64 logarithms = 0;
        for (const Ratios& row : rows) logarithms += std::log(row.*column);
        return std::exp(logarithms / static_cast<f64>(rows.size()));
    };
    fmt::print("{:30}{:11.1f}{:13.1f}{:12.2f}\n", label, mean(&Ratios::qemu), mean(&Ratios::interpreter),
               mean(&Ratios::translated));
}

void compare_ways_to_run(const contract::LoadedCode& code, std::string_view filter) {
    const TempFolder folder;
    ChildProgram host(compile_for_host(folder), {});
    ChildProgram qemu(title_file("workloads.linux.elf"), {"qemu-arm", "-cpu", "arm11mpcore"});
    BareProgram listing(title);
    listing.interpret();

    const Ways ways{[&](const Request& request) { return host.run(request); },
                    [&](const Request& request) { return qemu.run(request); },
                    [&](const Request& request) { return run_guest(request, nullptr); },
                    [&](const Request& request) { return run_guest(request, &code); }};

    fmt::print("{:18}{:>12}{:>11}{:>13}{:>12}\n", "times host-native", "host-native", "qemu-arm",
               "interpreter", "translated");
    std::vector<Ratios> arm, thumb, software;
    std::map<u32, std::string_view> chosen;
    u32 index = 0;
    for (const std::string_view line : base::split_lines(listing.output)) {
        const std::string_view name = line.substr(0, line.rfind(' '));
        auto& rows = lacks_instruction(name) ? software : name.ends_with("arm") ? arm : thumb;
        if (name.find(filter) != name.npos) rows.push_back(measure(index, chosen[index] = name, ways));
        ++index;
    }
    print_means("mean, ARM", arm);
    print_means("mean, Thumb", thumb);
    print_means("mean, division and soft floats", software);
    if (chosen.empty()) return;

    const NativeTitle native(title);
    fmt::print("\n{:18}{:>12}{:>12}{:>14}{:>13}\n", "times interpreter", "interpreted", "translated",
               "without even", "without odd");
    for (const auto& [first, name] : chosen) {
        const Request endless{.first = first, .rounds = ~0u};
        compare_on_console(name, {reinterpret_cast<const u8*>(&endless), sizeof endless}, native);
    }
}

/// Repeats the program's code up to the size of a large title's.
void time_text_generation(const DiscoveredProgram& program) {
    constexpr size_t large_title = 8 << 20;
    recompiler::GuestModule large;
    recompiler::FunctionMap functions;
    size_t instructions = 0, bytes = 0;
    large.code_base = program.executable.code_base;
    while (large.code.size() < large_title) {
        const auto shift = static_cast<u32>(large.code.size());
        large.code.insert(large.code.end(), program.executable.code.begin(), program.executable.code.end());
        for (auto [start, function] : program.functions) {
            for (u32& address : function.instructions) address += shift;
            for (u32& address : function.entries) address += shift;
            instructions += function.instructions.size();
            functions[start + shift] = function;
        }
    }
    const recompiler::CodeUnit units[] = {{large, functions, std::nullopt}};
    const f64 seconds = seconds_of([&] {
        for (const auto& file : recompiler::write_unit(units, {})) bytes += file.contents.size();
    });
    fmt::print("\n8 MiB of code, {} instructions, become {} MiB of C in {:.1f} s of processor time\n",
               instructions, bytes >> 20, seconds);
}

} // namespace

int main(int argc, char** argv) try {
    const DiscoveredProgram program(title);
    const NativeLibrary library(program.sources(), argc > 1 ? argv[1] : "gcc");
    compare_ways_to_run(library.code, argc > 2 ? argv[2] : "");
    if (argc <= 2 || argv[2] == std::string_view("calls")) measure_system_calls();
    if (argc <= 2) time_text_generation(program);
    return 0;
} catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
}
