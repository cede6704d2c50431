/*
 * Pairs the imports of one module with the exports of another and has the relocation code write
 * the addresses into guest memory. `describe_module` copies a module's exports out of its tables,
 * and later lookups use that copy. `link_imports` serves a module that has just come, while
 * `link_to` and `unlink_from` revisit an older one when another comes or goes. These three go
 * through `patch_imports`, where a flag in an import's batch decides whether there is still
 * something to do, so the first exporter wins. The images must be rebased before, because the
 * words read here are used as addresses.
 */
#include "core/cro/link.h"

#include <algorithm>

#include "core/cro/log.h"
#include "core/cro/relocate.h"
#include "memory/memory.h"

namespace core {

namespace {

using Symbol = std::optional<u32>;

/// Code that registers destructors calls this function by the first name; the console's library exports it
/// under the second.
constexpr std::string_view imported_atexit = "__aeabi_atexit";
constexpr std::string_view exported_atexit = "nnroAeabiAtexit_";

// An export whose tag leads nowhere is left out, so an import of it stays with its handler. Of two
// exports with the same name the later one wins. The map's order by name matters:
// `for_each_shared_name` merges against it.
std::map<std::string, u32> cro_named_exports(CroImage& image) {
    std::map<std::string, u32> exports;
    for (const u32 entry : image.entries(fs::cro::named_exports)) {
        std::string name = image.name_at(bus_read32(image.memory, entry));
        const u32 tag = bus_read32(image.memory, entry + fs::cro::export_tag_at);
        if (const auto address = resolve_tag(image, tag)) {
            cro_log.trace("CRO export '{}' -> 0x{:08X}", name, *address);
            exports[std::move(name)] = *address;
        } else {
            cro_log.debug("CRO export '{}' has an unresolvable segment tag 0x{:08X}", name, tag);
        }
    }
    return exports;
}

// An export that cannot be resolved still takes its slot, since importers find exports by position
// and a gap would shift all that follow.
std::vector<u32> cro_indexed_exports(CroImage& image) {
    std::vector<u32> exports;
    for (const u32 entry : image.entries(fs::cro::indexed_exports))
        exports.push_back(resolve_tag(image, bus_read32(image.memory, entry)).value_or(0));
    return exports;
}

// The offsets are addresses by now, so this has to run after the segments were placed. The order
// is that of the segment numbers in tags.
std::vector<u32> cro_segment_offsets(CroImage& image) {
    std::vector<u32> addresses;
    for (const CroSegment& segment : cro_segments(image)) addresses.push_back(segment.offset);
    return addresses;
}

// Falls back at most once, as the second name differs from the first: a missing `__aeabi_atexit`
// is looked up as `nnroAeabiAtexit_`, and if that is missing too, the result is empty.
Symbol export_by_name(const CroModule& exporter, const std::string& name) {
    const auto found = exporter.named_exports.find(name);
    if (found != exporter.named_exports.end()) return found->second;
    return name == imported_atexit ? export_by_name(exporter, std::string(exported_atexit)) : Symbol{};
}

Symbol export_by_index(const CroModule& exporter, u32 index) {
    return index < exporter.indexed_exports.size() ? exporter.indexed_exports[index] : Symbol{};
}

/// The place may lie past the segment's end.
Symbol export_by_tag(const CroModule& exporter, u32 tag) {
    // A tag for segment 2 and offset 0x10 gives 0x00200010 when segment 2 lies at 0x00200000. An
    // exporter with two segments gives nothing for it.
    if (fs::cro::tag_segment(tag) >= exporter.segment_addresses.size()) return std::nullopt;
    return exporter.segment_addresses[fs::cro::tag_segment(tag)] + fs::cro::tag_offset(tag);
}

/// Gives each import that is not yet in the state `resolved` the symbol that `find` has for its first word.
void patch_imports(CroImage& importer, const std::vector<u32>& imports, bool resolved, auto find) {
    for (const u32 entry : imports) {
        const u32 batch = bus_read32(importer.memory, entry + fs::cro::import_batch_at);
        // A batch address of 0 means that there is no word to write. An import already in the
        // wanted state is skipped: when linking, this keeps the symbol of an earlier exporter, and
        // when unlinking, it passes over imports that were never satisfied.
        if (batch == 0 || is_batch_resolved(importer.memory, batch) == resolved) continue;
        // Without a symbol the flag stays as it was, so a module loaded later can still satisfy
        // the import.
        if (const Symbol symbol = find(bus_read32(importer.memory, entry)))
            apply_relocation_batch(importer, importer, batch, *symbol, resolved);
    }
}

void read_named_imports(CroModule& module, CroImage& image) {
    auto& imports = module.named_imports.emplace();
    for (const u32 entry : image.entries(fs::cro::named_imports)) {
        imports.emplace_back(image.name_at(bus_read32(image.memory, entry)), entry);
        // The entry is listed under both names, because the merge compares names literally and
        // knows no fallback. If an exporter has both, the entry is visited twice, and the flag of
        // its batch stops the second write.
        if (imports.back().first == imported_atexit) imports.emplace_back(exported_atexit, entry);
    }
    // Must be the same order as that of the exports' map, or the merge would step past names that
    // match.
    std::ranges::sort(imports);
}

/// Calls `visit(entry, address)` for each import whose name `exporter` has.
void for_each_shared_name(CroModule& module, CroImage& image, const CroModule& exporter, auto visit) {
    if (!module.named_imports) read_named_imports(module, image);
    auto offer = exporter.named_exports.begin();
    // Both lists ascend, so one pass is enough. The offer is not advanced after a match, since
    // several imports may share a name: with imports a, c, c and exports b, c, the a finds nothing
    // and both c entries are visited.
    for (const auto& [name, entry] : *module.named_imports) {
        while (offer != exporter.named_exports.end() && offer->first < name) ++offer;
        if (offer == exporter.named_exports.end()) return;
        if (offer->first == name) visit(entry, offer->second);
    }
}

/// An entry of the table of import modules.
struct ImportedModule {
    CroImage& importer;
    // The entry's address in guest memory, not its index in the table.
    u32 entry;

    std::string name() const {
        return importer.name_at(bus_read32(importer.memory, entry + fs::cro::imported_name_at));
    }
    std::vector<u32> by_index() const {
        return importer.entries_at(entry + fs::cro::imported_indices_at, fs::cro::indexed_imports.entry_size);
    }
    std::vector<u32> by_tag() const {
        return importer.entries_at(entry + fs::cro::imported_tags_at, fs::cro::tag_imports.entry_size);
    }
};

void link_module(const ImportedModule& wanted, const CroModule& exporter) {
    patch_imports(wanted.importer, wanted.by_index(), true,
                  [&](u32 index) { return export_by_index(exporter, index); });
    patch_imports(wanted.importer, wanted.by_tag(), true,
                  [&](u32 tag) { return export_by_tag(exporter, tag); });
}

// Asks the modules in the order of loading, and only those with `auto_link`. `load_cro` registers
// a module before linking it, so such a module can also satisfy its own imports.
Symbol find_export(CroRegistry& registry, const std::string& name) {
    for (const CroModule& module : registry.loaded) {
        if (const Symbol symbol = module.auto_link ? export_by_name(module, name) : Symbol{}) return symbol;
    }
    // Once the list is full, further names are dropped, which bounds its growth.
    if (registry.unresolved_names.size() < CroRegistry::max_unresolved_names)
        registry.unresolved_names.push_back(name);
    return std::nullopt;
}

} // namespace

// Has to run after rebasing and before trimming, which can empty the export tables. The size kept
// is the full one, from which later calls build their view of the image.
CroModule describe_module(CroImage& image, bool auto_link) {
    return {.name = image.name_at(cro_read_word(image, fs::cro::module_name.offset_at)),
            .base = image.base,
            .size = image.size,
            .named_exports = cro_named_exports(image),
            .indexed_exports = cro_indexed_exports(image),
            .segment_addresses = cro_segment_offsets(image),
            .auto_link = auto_link};
}

void link_imports(CroRegistry& registry, CroImage& importer) {
    patch_imports(importer, importer.entries(fs::cro::named_imports), true,
                  [&](u32 name) { return find_export(registry, importer.name_at(name)); });
    // Here the exporter is found by its own name, whether or not it has `auto_link`. If it is not
    // loaded yet, `link_to` makes up for it when it comes.
    for (const u32 entry : importer.entries(fs::cro::import_modules)) {
        const ImportedModule wanted{importer, entry};
        const auto exporter = std::ranges::find(registry.loaded, wanted.name(), &CroModule::name);
        if (exporter != registry.loaded.end()) link_module(wanted, *exporter);
    }
}

void link_executable(CroImage& module, const CroImage& executable) {
    // The header word is an address after rebasing; without the base it is the table's offset
    // again, which can be compared with the entries' batch offsets.
    const u32 patches = cro_read_word(module, fs::cro::static_patches.offset_at) - module.base;
    for (const u32 entry : module.entries(fs::cro::static_symbols)) {
        const Symbol place = resolve_tag(module, bus_read32(module.memory, entry));
        // With the table at offset 0x300, a stored 0x24 lies before the table, so it must count
        // from there and becomes 0x324. A stored 0x324 is kept.
        u32 batch = bus_read32(module.memory, entry + fs::cro::static_batch_at);
        // This is counted from the module's beginning in some modules, and from the table's in others.
        if (batch < patches) batch += patches;
        if (place) apply_relocation_batch(module, executable, module.base + batch, *place, true);
    }
}

void link_to(memory::Memory& memory, CroModule& module, const CroModule& exporter) {
    CroImage importer(memory, module.base, module.size);
    for_each_shared_name(module, importer, exporter, [&](u32 entry, Symbol symbol) {
        // The name was already matched, so the entry's first word is ignored. `patch_imports`
        // still leaves the entry alone when another module has resolved it.
        patch_imports(importer, {entry}, true, [&](u32) { return symbol; });
    });
    for (const u32 entry : importer.entries(fs::cro::import_modules)) {
        if (const ImportedModule wanted{importer, entry}; wanted.name() == exporter.name)
            link_module(wanted, exporter);
    }
}

void unlink_from(memory::Memory& memory, CroModule& module, const CroModule& exporter) {
    CroImage importer(memory, module.base, module.size);
    // Held as a `Symbol`, so that 0, from a module without a handler, still counts as a value: the
    // words are then rewritten with it and do not keep the leaving module's address.
    const Symbol handler = unresolved_handler(importer);
    for_each_shared_name(module, importer, exporter, [&](u32 entry, u32) {
        patch_imports(importer, {entry}, false, [&](u32) { return handler; });
    });
    for (const u32 entry : importer.entries(fs::cro::import_modules)) {
        const ImportedModule wanted{importer, entry};
        if (wanted.name() != exporter.name) continue;
        for (const auto& imports : {wanted.by_index(), wanted.by_tag()})
            patch_imports(importer, imports, false, [&](u32) { return handler; });
    }
}

} // namespace core
