/*
 * Runs the steps that bring a module in or take it out, and keeps `loaded` in line with guest
 * memory. Loading rebases the image, points its imports at the handler, describes it, links it in
 * both directions and trims it last. Unloading takes the module off the list, leads the others'
 * imports back and then restores the offsets.
 */
#include "core/cro/registry.h"

#include <algorithm>

#include "core/cro/chain.h"
#include "core/cro/link.h"
#include "core/cro/log.h"
#include "core/cro/rebase.h"
#include "core/cro/relocate.h"

namespace core {

// The pointer leads into `loaded`, so it holds only until a module is added or removed.
const CroModule* CroRegistry::find(u32 base) const {
    const auto found = std::ranges::find(loaded, base, &CroModule::base);
    return found == loaded.end() ? nullptr : &*found;
}

base::Result<void, CroError> register_static_module(CroRegistry& registry, memory::Memory& memory, u32 base,
                                                    u32 size) {
    CroImage image(memory, base, size);
    // A title may start its loader again, with what the first start left in the buffer.
    if (!is_rebased(image)) TRY(rebase_segments(image, std::nullopt));
    // Drops the description from an earlier start, so that the executable is not listed twice.
    std::erase_if(registry.loaded, [&](const CroModule& module) { return module.base == base; });
    reset_imports_to_unresolved(image);
    const CroModule& module = registry.loaded.emplace_back(describe_module(image, true));
    clear_chains(memory, base);
    registry.static_module = base;
    cro_log.info("ldr:ro: static module '{}' at 0x{:08X} exports {} named symbols", module.name, base,
                 module.named_exports.size());
    return {};
}

base::Result<u32, CroError> load_cro(CroRegistry& registry, memory::Memory& memory, const CroLoad& load) {
    CroImage image(memory, load.base, load.size);
    TRY(rebase_segments(image, CroVariables{load.data, load.bss}));
    // Clears the resolved flags that `patch_imports` relies on. It must come before any linking,
    // or a flag left set in the file would keep its import from being linked.
    reset_imports_to_unresolved(image);
    const CroModule& module = registry.loaded.emplace_back(describe_module(image, load.auto_link));
    if (registry.static_module) chain_module(memory, *registry.static_module, load.base, load.auto_link);

    link_imports(registry, image);
    if (const CroModule* executable = registry.find(registry.static_module.value_or(0)))
        link_executable(image, CroImage(memory, executable->base, executable->size));
    // Older modules may have waited for these exports. The executable is among them.
    for (CroModule& other : registry.loaded)
        if (&other != &module) link_to(memory, other, module);
    cro_log.debug("ldr:ro: loaded '{}' at 0x{:08X} ({} exports, {} modules linked)", module.name, module.base,
                  module.named_exports.size(), registry.loaded.size());
    // Must stay last, since the linking above walks tables that this may empty.
    return trim_module(image, load.trim_level);
}

void unload_cro(CroRegistry& registry, memory::Memory& memory, u32 base) {
    const auto found = std::ranges::find(registry.loaded, base, &CroModule::base);
    if (found == registry.loaded.end()) return;
    // Taken out before the erasure because its name and exports are still needed to find the
    // imports to reset. Once erased, it is not visited by the loop itself.
    const CroModule module = std::move(*found);
    registry.loaded.erase(found);
    cro_log.debug("ldr:ro: unloaded '{}'", module.name);

    for (CroModule& other : registry.loaded)
        if (other.auto_link) unlink_from(memory, other, module);
    if (registry.static_module) unchain_module(memory, *registry.static_module, base);
    // Uses the full size from loading, not what was left after trimming.
    CroImage image(memory, base, module.size);
    undo_rebasing(image);
}

} // namespace core
