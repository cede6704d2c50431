// A mod's patches, in both formats.
// Watches: fs/patch.cpp fs/error.cpp
#include "fs/patch.h"
#include "fs/seal_bps.h"
#include "fuzz/target.h"
#include "support/packaged.h"

namespace {

struct Patches : FuzzTarget {
    Seeds seeds() override {
        Seeds seeds = seeds_of_titles(
            {"packaged/patches/checked.bps", "packaged/patches/narrow.ips", "packaged/patches/wide.ips"});
        constexpr size_t magic_size = 4, checksums_size = 12;
        seeds.push_back({seeds[0].begin() + magic_size, seeds[0].end() - checksums_size});
        return seeds;
    }

    void feed(Input input) override {
        // The actions of a BPS patch are reached only if its checksums are right.
        for (const auto& patched : {fs::apply_ips(input, source), fs::apply_bps(input, source),
                                    fs::apply_bps(seal_bps(input, source, source), source)})
            promised(patched || !error_of(patched).empty(), "an error has a sentence");
    }

    const std::vector<u8> source = packaged_bytes("patches/before.bin");
};

const Listed<Patches> listed("patches");

} // namespace
