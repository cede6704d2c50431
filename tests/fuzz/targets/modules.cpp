// A title's relocatable modules, as the console links them and as the recompiler reads them.
// Watches: core/cro/*.cpp memory/*.cpp recompiler/image/cro.cpp
#include "fuzz/target.h"
#include "recompiler/image/cro.h"
#include "support/link_module.h"

namespace {

struct Modules : FuzzTarget {
    Seeds seeds() override {
        return seeds_of_titles({"modules.shapes.cro", "modules.tally.cro", "modules.static.cro"});
    }

    void feed(Input input) override {
        promised(link_module(input), "every module can be unloaded");
        if (const auto module = recompiler::parse_cro(input))
            for (const recompiler::CroLocation location : module->exports) module->resolve_code(location);
    }
};

const Listed<Modules> listed("modules");

} // namespace
