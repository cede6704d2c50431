// Fetching the toolchain with the real curl, wget and tar.
#include "support/log_capture.h"
#include "zig_site.h"

using namespace frontend;

namespace {

// Calls the download directly, without the app, and keeps its results in a folder of its own.
struct Fetching : ZigSite {
    /// Gives the failure, or "". The download is cancelled when the share `cancel_at` of the archive has
    /// arrived.
    std::string fetch(const ZigRelease& wanted, f32 cancel_at = 2) {
        // The first callback notes the share that has arrived, the second says whether to go on. A
        // share does not reach 2, so by default nothing is cancelled.
        f32 arrived = 0;
        const auto zig = fetch_zig(
            wanted, tools, [&](f32 fraction) { arrived = fraction; }, [&] { return arrived < cancel_at; });
        return zig ? "" : zig.error().message;
    }

    void list_mirrors(const std::string& text) const {
        REQUIRE(base::write_file(files / "mirrors.txt", text));
    }

    // Joins the names without a separator and leaves out lock files, so "" means that nothing else
    // is there. A folder that does not exist counts as empty.
    std::string left_in_tools() const {
        std::string names;
        for (const auto& path : base::list_folder(tools).value_or({}))
            if (path.extension() != ".lock") names += base::path_to_text(path.filename());
        return names;
    }

    // The blank in the name makes every test check that paths are passed on whole.
    const std::filesystem::path tools = files / "my tools";
};

} // namespace

TEST_CASE_FIXTURE(Fetching, "bad mirrors are passed over for the site itself") {
    // Seven lines, of which the one without encryption and the one that looks like an option are
    // never asked. The other five and the site itself make the six downloads counted below. The
    // first line also has blanks, extra slashes and a Windows line end to be trimmed.
    list_mirrors(fmt::format(" {0}/short// \r\n{0}/forged\n{0}/endless\n{0}/missing\nhttps://127.0.0.1:1\n"
                             "http://127.0.0.1:1/plain\n--help\n",
                             address));
    for (const char* downloader : {"curl", "wget"}) {
        INFO(downloader);
        leave_only({downloader, "tar"});
        const LogCapture log;
        // Leftovers in the target folder, which have to be gone once the new toolchain is in
        // place.
        REQUIRE(base::create_folders(tools / "zig-1.2.3/from before"));
        CHECK(fetch(release()) == "");
        CHECK(log.count("downloading Zig from") == 6);
        CHECK(log.has(fmt::format("/short/zig.tar: 5 bytes arrived, not {}", release().archive_size)));
        CHECK(log.has("/forged/zig.tar: its SHA-256 is "));
        CHECK(log.count(" bytes arrived, not ") == 2);
        CHECK(log.messages().back() ==
              fmt::format("downloading Zig from {}/download/1.2.3/zig.tar", address));
        CHECK(left_in_tools() == "zig-1.2.3");
        CHECK_FALSE(base::path_exists(tools / "zig-1.2.3/from before"));
        CHECK(recompiler::compiler_runs(find_zig(release(), tools).value()));
    }
}

TEST_CASE_FIXTURE(Fetching, "a cancel ends the download, and no other place is asked") {
    // The only mirror stalls, so without the cancel the site itself would be next. The last
    // message shows that it was not asked.
    list_mirrors(address + "/stalling");
    for (const char* downloader : {"curl", "wget"}) {
        leave_only({downloader, "tar"});
        const LogCapture log;
        CHECK(fetch(release(), 0.3f) == "cancelled");
        CHECK(log.messages().back() == fmt::format("Zig from {}/stalling/zig.tar: cancelled", address));
        CHECK(left_in_tools() == "");
    }
}

TEST_CASE_FIXTURE(Fetching, "only the known archive is unpacked, and a failure leaves nothing behind") {
    const LogCapture log;
    leave_only({});
    CHECK(fetch(release()) == "Morvek downloads with curl or wget, and this computer has neither");
    // The lack of a downloader is noticed before any folder is made.
    CHECK_FALSE(base::path_exists(tools));

    // Without tar, an attempt to unpack would give another failure.
    leave_only({"curl"});
    list_mirrors("endless");
    // Name and size are those of the real archive and only the digest is another's, so the size
    // check passes and the digest has to stop it.
    ZigRelease other = release();
    other.sha256 = release("flat.tar").sha256;
    CHECK(fetch(other) ==
          fmt::format("could not download Zig, from {} or any of its mirrors, the last said its "
                      "SHA-256 is {}, not the one Morvek knows",
                      address.substr(8), release().sha256));
    // The right digest gets as far as tar, which shows that the check comes before unpacking.
    CHECK(fetch(release()) == "tar could not start, No such file or directory");

    leave_only({"curl", "tar", "xz"});
    REQUIRE(base::remove_tree(files / "mirrors.txt"));
    CHECK(fetch(release("junk.tar")) == "tar could not unpack it");
    CHECK(fetch(release("flat.tar")) == "the archive held no folder");
    // Neither the broken archive nor the one without a folder leaves anything.
    CHECK(left_in_tools() == "");
    CHECK(fetch(release("hollow.tar")) == "Zig was unpacked but its zig program is missing");
    // A compressed archive needs xz beside tar, which is why it was linked above.
    CHECK(fetch(release("zig.tar.xz")) == "");
}
