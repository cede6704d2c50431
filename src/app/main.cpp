// The program's entry. It plays solo, with neutral hooks, and has no recompiled title linked in.
#include "base/environment.h"
#include "frontend/start/run.h"

namespace {

int coop_main(std::span<const std::string> arguments) {
    return run(arguments, nullptr, std::make_unique<frontend::AppHooks>());
}

} // namespace

int main(int argc, char** argv) {
    return coop_main(base::program_arguments(argc, argv));
}
