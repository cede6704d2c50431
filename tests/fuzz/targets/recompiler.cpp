// An image through the recompiler's own reader, its discovery of functions, and on to C text. A short
// input is also taken as bare code.
// Watches: recompiler/@(image|discover|codegen|natives)/*.cpp fs/blz.cpp fs/romfs.cpp
#include "fuzz/target.h"
#include "recompiler/codegen/unit.h"
#include "recompiler/image/modules.h"
#include "recompiler/natives/natives.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace recompiler;

namespace {

/// More only takes longer.
constexpr u32 max_code_size = 0x400;

// Sends an input down one or two roads that meet in translate: a short one as bare code at a fixed
// base, and each one as a title's file. A file that is refused as a title or has no loadable
// modules ends there.
struct Recompiler : FuzzTarget {
    Seeds seeds() override {
        Seeds seeds = seeds_of_titles({"variety.cxi", "packaged/game.cci", "packaged/game.cia"});
        const GuestImage variety = *load_modules(*read_title_image(title_file("variety.cxi")));
        const std::vector<u8>& code = variety.front().module.code;
        // Only whole pieces are taken: 0x900 bytes of code would give two seeds and leave out the
        // last 0x100. Each piece is just short enough for feed to take it as bare code.
        for (size_t at = 0; at + max_code_size <= code.size(); at += max_code_size)
            seeds.emplace_back(&code[at], &code[at] + max_code_size);
        return seeds;
    }

    void feed(Input input) override {
        if (input.size() <= max_code_size) {
            // With an input shorter than 0x41 bytes, the second seed lies beyond the code, and
            // discovery has to cope with it.
            const GuestModule executable{.code = {input.begin(), input.end()},
                                         .code_base = 0x100000,
                                         .seeds = {{0x100000}, {0x100041}}};
            translate({{std::string(executable_name), executable}});
        }
        put_file(folder / "game", input);
        const auto title = read_title_image(folder / "game");
        if (!succeeded(title)) return;
        auto image = load_modules(*title);
        if (!succeeded(image)) return;
        // Only the first module is cut down; others keep their size.
        std::vector<u8>& code = image->front().module.code;
        code.resize(std::min<size_t>(code.size(), max_code_size));
        translate(*image);
    }

    void translate(const GuestImage& image) {
        write_natives(find_natives(image.front().module));
        // A deque keeps its elements in place as it grows, so a unit that refers to an earlier
        // result's functions would not be left dangling.
        std::deque<DiscoveryResult> found;
        std::vector<CodeUnit> units;
        for (const auto& [name, module] : image) {
            found.push_back(discover_functions(module));
            // Only the first module finds units empty, so it goes without a name and the others
            // carry theirs.
            units.push_back(
                {module, found.back().functions, units.empty() ? std::nullopt : std::optional(name)});
        }
        write_unit(units, {}, one_core);
    }

    TempFolder folder;
    base::WorkPool one_core{0};
};

const Listed<Recompiler> listed("recompiler");

} // namespace
