// Keeps the fuzz targets working, and the faults mended that they once found.
#include <doctest/doctest.h>

#include "base/files.h"
#include "fuzz/target.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

TEST_CASE("every reader keeps its promises on its seeds, whole and cut, and on what once did harm") {
    for (const auto& [name, make] : fuzz_targets()) {
        CAPTURE(name);
        // Comes before make, so that what the constructor logs is caught too.
        const LogCapture log;
        const auto target = make();
        const Seeds seeds = target->seeds();
        // seeds[0] is read below, so an empty list must end the test here.
        REQUIRE_FALSE(seeds.empty());
        for (size_t seed = 0; seed < seeds.size(); ++seed) {
            CAPTURE(seed);
            CHECK_NOTHROW(target->feed(seeds[seed]));
        }
        CHECK_NOTHROW(target->feed(Input(seeds[0]).first(seeds[0].size() / 2)));
        // These go to the target that has already taken the seeds, with whatever state those left.
        for (const auto& finding : findings_of(name)) {
            CAPTURE(finding.filename());
            CHECK_NOTHROW(target->feed(*base::read_file(finding)));
        }
    }
}

// findings_of is asked just for names of targets, so a folder with another name would go unread
// without notice.
TEST_CASE("every folder of findings belongs to a target") {
    const auto folders = *base::list_folder(source_file("tests/fuzz/findings"));
    for (const auto& folder : folders) CHECK(fuzz_targets().contains(base::path_to_text(folder.filename())));
}
