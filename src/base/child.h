// What `run_process` needs from the operating system: one running child with everything it started.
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
    /// The processor time that the child and all that it started have used. Always 0 under Wine.
    std::chrono::milliseconds processor_time() const;
    /// Ends whatever still runs, and collects the exit status and both streams.
    FinishedProcess finish();

private:
    struct Handles;
    explicit Child(std::unique_ptr<Handles> opened);

    std::unique_ptr<Handles> handles;
};

} // namespace base
