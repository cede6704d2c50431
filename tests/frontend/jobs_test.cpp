/*
 * Checks how a recompile job reports its state and running time, and how a folder is handed to the
 * desktop's file manager. The job's status sits behind a lock, and read_job_status and job_elapsed
 * both work from it. The file manager is played by a script in a temporary folder that becomes the
 * whole search path.
 */
#include <doctest/doctest.h>

#include <thread>

#include "base/environment.h"
#include "base/files.h"
#include "frontend/jobs/explorer.h"
#include "frontend/jobs/job.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

using namespace frontend;
using namespace std::chrono_literals;

TEST_CASE("a job's time stops when it ends, and a worker that fails under the lock loses track") {
    // The start lies an hour after the clock's zero, which leaves room for the moment before it
    // that is tested below.
    const Instant start = Instant{} + 1h;
    const RecompileJob job{.started_at = start};
    CHECK(job_elapsed(job, start + 2999ms) == 2);
    CHECK(job_elapsed(job, start - 5s) == 0);

    job.status->with([&](JobStatus& status) { status = {job::Done{}, start + 7s}; });
    CHECK(std::holds_alternative<job::Done>(read_job_status(job)));
    CHECK(job_elapsed(job, start + 1min) == 7);

    // An exception thrown while the status is being changed may leave it half written, so it reads
    // as failed from then on. The earlier end is lost with it, and the time runs again.
    CHECK_THROWS(job.status->with([](JobStatus&) { throw std::bad_alloc(); }));
    CHECK(std::get<job::Failed>(read_job_status(job)).message == "lost track");
    CHECK(job_elapsed(job, start + 1min) == 60);
}

TEST_CASE("the file manager gets a folder as one argument" * doctest::skip(base::on_windows)) {
    const TempFolder folder;
    // The search path is this folder alone, and it is empty at first, so the first attempt finds
    // no program to start.
    const ScopedVariable search_path("PATH", base::path_to_text(folder.path));
    const LogCapture log;
    const std::string here = base::path_to_text(std::filesystem::current_path());
    CHECK(open_in_explorer("my mods") ==
          fmt::format("No file manager could be started. The folder is {}/my mods", here));
    CHECK(log.messages() == std::vector<std::string>{"showing my mods: No such file or directory"});

    // The script writes down how many arguments it got and the first of them. A name split at its
    // space would give 2.
    REQUIRE(base::write_file(folder / "xdg-open", "#!/bin/sh\necho \"$# $1\" > \"$0.asked\"\n"));
    std::filesystem::permissions(folder / "xdg-open", std::filesystem::perms::owner_all);
    // The leading dash would look like an option if the name were passed as it is; the full path
    // in front of it prevents that.
    CHECK_FALSE(open_in_explorer("-my mods"));
    std::string asked;
    // The script runs on after open_in_explorer returns, so its file may be absent or half written
    // until the newline is there. A second log message means that the start failed and ends the
    // wait.
    for (; !asked.ends_with('\n') && log.messages().size() == 1; std::this_thread::sleep_for(1ms))
        asked = base::read_text_file(folder / "xdg-open.asked").value_or("");
    CHECK(asked == fmt::format("1 {}/-my mods\n", here));
}
