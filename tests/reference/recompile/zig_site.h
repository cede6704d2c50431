// Runs zig_site.py, and has curl and wget trust it.
#pragma once

#include <doctest/doctest.h>

#include "base/child.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/sha.h"
#include "frontend/recompile/zig.h"
#include "support/sandbox.h"

// Members are set up in the order they stand: the folder has to exist before the server starts in
// it, and it is removed only after the server is gone.
struct ZigSite {
    ZigSite() {
        std::string port;
        // The port counts as written once its line is complete, as the file may be read half done.
        // A server that ends before that fails the test with its own errors.
        while (!port.ends_with('\n')) {
            REQUIRE_MESSAGE(!server.wait(std::chrono::milliseconds(10)), server.finish().errors);
            port = base::read_text_file(files / "port").value_or("");
        }
        address = fmt::format("https://127.0.0.1:{}", base::trim(port));
    }

    /// Describes an archive that the script has made.
    frontend::ZigRelease release(const std::string& name = "zig.tar") const {
        // Size and digest come from the archive itself, so the release fits until a test changes a
        // field.
        const std::vector<u8> archive = *base::read_file(files / name);
        return {address, "1.2.3", name, archive.size(), base::digest_text(base::sha256(archive))};
    }

    /// From now on no other program can be found by its name.
    void leave_only(std::initializer_list<std::string> programs) {
        // Drops an earlier restriction first, so that calls do not build on each other.
        search_path.reset();
        (void)base::remove_tree(files / "bin");
        REQUIRE(base::create_folders(files / "bin"));
        for (const std::string& name : programs)
            std::filesystem::create_symlink("/usr/bin/" + name, files / "bin" / name);
        search_path.emplace("PATH", base::path_to_text(files / "bin"));
    }

    TempFolder files;
    base::Child server = *base::Child::start(
        {.program = "python3",
         .args = {"-B", base::path_to_text(source_file("tests/reference/recompile/zig_site.py"))},
         .working_dir = files.path});
    std::string address;
    ScopedVariable curl_trust{"CURL_CA_BUNDLE", base::path_to_text(files / "certificate.pem")};
    ScopedVariable wget_trust{"WGETRC", base::path_to_text(files / "wgetrc")};
    // Keeps a proxy set on the computer from catching requests to the local server.
    ScopedVariable direct{"no_proxy", "127.0.0.1"};
    std::optional<ScopedVariable> search_path;
};
