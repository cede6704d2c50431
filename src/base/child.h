// The system's side of `run_process`: one running child with everything it started.
#pragma once

#include <chrono>
#include <memory>

#include "base/process.h"

namespace base {

class Child {
public:
    static Result<Child> start(const Command& command);

    Child(Child&&) noexcept;
    ~Child();

    /// True when the child has ended within `patience`.
    bool wait(std::chrono::milliseconds patience);
    /// What it and all that it started have computed so far. Wine says that it was nothing.
    std::chrono::milliseconds processor_time() const;
    /// Ends whatever still runs, and collects the exit status and both streams.
    FinishedProcess finish();

private:
    struct Handles;
    explicit Child(std::unique_ptr<Handles> opened);

    std::unique_ptr<Handles> handles;
};

} // namespace base
