// The texts that steer the recompiler: a hints file, the built-in hints' format, and hand-written overrides.
// Watches: recompiler/abi/hints.cpp recompiler/discover/*.cpp recompiler/overrides.cpp base/text.cpp
#include "recompiler/discover/hints.h"
#include "fuzz/target.h"
#include "recompiler/abi/hints.h"
#include "recompiler/image/modules.h"
#include "recompiler/overrides.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace recompiler;

namespace {

// Gives one text to three readers: the parser of a hints section, the parser of overrides, and
// gather_hints, which finds it as a file in the output folder. The packaged game's executable is
// loaded and searched for functions once, and each input then works on copies of those results.
struct Hints : FuzzTarget {
    Seeds seeds() override {
        return seeds_of_texts({"# a comment\n00100010\n0x00100101\r\n= 1 2 a remark\n00100020\n",
                               "/* a */ RECOMP_OVERRIDE(0x00100010) { \"\\\"\"; '}'; } // b\n"
                               "RECOMP_OVERRIDE_IN(shapes, 385) {}\n"});
    }

    void feed(Input input) override {
        const std::string_view text = base::text_of(input);
        section_hints(text, 1, 2);
        const auto overrides = parse_overrides(text);
        if (succeeded(overrides))
            for (const OverrideSpec& spec : *overrides)
                promised(std::ranges::all_of(spec.override_name + spec.original_name,
                                             base::is_ascii_name_character),
                         "an override's names are names of C");

        // The file is named after the program id in 16 hexadecimal digits: 0x1100 would give
        // 0000000000001100.hints.
        put_file(output / fmt::format("{:016X}.hints", packaged_program_id), input);
        // Copies, so that hints from one input do not carry over to the next.
        GuestModule hinted = executable;
        DiscoveryResult found = unhinted;
        gather_hints(packaged_program_id, hinted, found, output.path);
    }

    TempFolder output;
    // Must stay above unhinted, which is computed from it: members are initialised in the order of
    // their declaration.
    const GuestModule executable = load_modules(*read_title_image(packaged_file("game.cxi")))->front().module;
    const DiscoveryResult unhinted = discover_functions(executable);
};

const Listed<Hints> listed("hints");

} // namespace
