/*
 * Recompiles a title into the object's own folder and keeps the path of the resulting library,
 * which `boot` puts into its copy of the configuration before booting the title.
 */
#include "support/native_title.h"

#include <stdexcept>

#include "recompiler/build.h"

NativeTitle::NativeTitle(std::string_view title) : name(title) {
    const auto built = recompiler::recompile(title_file(name + ".cxi"), {.output_folder = folder.path},
                                             [](const recompiler::RecompileProgress&) {});
    if (!built) throw std::runtime_error(built.error().message);
    library = *built;
}

std::unique_ptr<core::System> NativeTitle::boot(core::BootConfig config) const {
    config.recompiled_path = library;
    return boot_title(name, std::move(config));
}
