/*
 * Builds the guest image: the executable's module first, then those of the CROs with usable code.
 * `load_modules` picks the code and its layout, reads the module files, and indexes their imports
 * by name before building anything, since the seeds of one module come partly from the import
 * lists of others. Each builder copies its code bytes, collects seeds, and rewrites branches, in a
 * CRO also pointers, in that copy, so the files stay as read. The linked branches are sorted at
 * the very end, which the lookups in `GuestModule` depend on.
 */
#include "recompiler/image/modules.h"

#include <algorithm>
#include <map>

#include "base/bytes.h"
#include "fs/cro_relocation.h"
#include "recompiler/image/cro.h"
#include "recompiler/image/module_files.h"

namespace recompiler {
namespace {

using fs::cro::RelocationType;

constexpr u64 segment_page_size = 0x1000;

/// Every anonymous import of every module, by the name of the module that it points into.
using ImportsByModule = std::map<std::string, std::vector<CroLocation>>;

ImportsByModule index_imports(const std::optional<ModuleFile>& static_crs,
                              std::span<const ModuleFile> files) {
    ImportsByModule index;
    const auto add = [&](const ModuleFile& file) {
        for (const CroImports& imports : file.tables.anonymous_imports) {
            std::vector<CroLocation>& all = index[imports.module];
            all.insert(all.end(), imports.locations.begin(), imports.locations.end());
        }
    };
    if (static_crs) add(*static_crs);
    for (const ModuleFile& file : files) add(file);
    return index;
}

void seed_locations(GuestModule& module, const CroModule& tables, std::span<const CroLocation> locations,
                    StartKind kind) {
    // Locations outside code are dropped. An odd offset keeps its low bit, the mark for Thumb:
    // offset 0x21 in a segment at 0x180 becomes 0x1A1.
    for (const CroLocation location : locations)
        if (const std::optional<u32> address = tables.resolve_code(location))
            module.seeds.push_back({*address, kind});
}

void seed_exports_and_imports(GuestModule& module, const CroModule& tables, const ImportsByModule& imports) {
    seed_locations(module, tables, tables.exports, StartKind::Export);
    const auto imported = imports.find(tables.name);
    if (imported != imports.end()) seed_locations(module, tables, imported->second, StartKind::Import);
}

void seed_pointers(GuestModule& module, std::span<const u8> data) {
    for (size_t at = 0; at + 4 <= data.size(); at += 4) {
        const u32 value = base::load<u32>(&data[at]);
        // The Thumb bit is cleared for the range test only: 0x100101 is tested as 0x100100 but
        // seeded as it stands.
        if (module.contains(value & ~1u)) module.seeds.push_back({value, StartKind::Pointer});
    }
}

void note_constants(GuestModule& module, std::span<const u8> constants, u32 address) {
    module.constants.assign(constants.begin(), constants.end());
    module.constants_base = address;
    for (u32 at = 0; at + size_t{4} <= constants.size(); at += 4) {
        const u32 value = base::load<u32>(&constants[at]);
        // With constants at 0x200000, a code address in the third word is filed under 0x200008.
        if (module.contains(value)) module.constant_pointers[address + at] = value;
    }
}

/// The branch that the relocation completes, as a word without a target; `word` is what the file has there.
/// The console writes the whole word of a call, so the file may have anything in its place.
std::optional<u32> branch_without_target(RelocationType type, u32 word) {
    // In ARM code 0b101 in bits 25 to 27 is B or BL, except that condition 0xF makes it BLX. So
    // 0xEA000010 passes and 0xFA000010 does not.
    const bool is_branch = word >> 28 != 0xF && bits(word, 25, 3) == 0b101;
    switch (type) {
    case RelocationType::ThumbBranch: return 0xFFFEF7FF;
    case RelocationType::ArmBranch: return 0xEBFFFFFE;
    // The word itself is kept, with its condition and link bit, because the walk still goes by
    // them.
    case RelocationType::ModifyArmBranch: return is_branch ? std::optional(word) : std::nullopt;
    default: return std::nullopt;
    }
}

/// `places` has the segments that the relocations write to.
void link_branches(GuestModule& module, const CroModule& places, std::span<const CroRelocation> relocations) {
    for (const CroRelocation& relocation : relocations) {
        const std::optional<u32> address = places.resolve(relocation.target);
        if (!address || !module.contains(*address, 4)) continue;
        if (const auto branch = branch_without_target(relocation.type, module.word(*address))) {
            base::store(&module.code[*address - module.code_base], *branch);
            module.linked_branches.push_back(*address);
        }
    }
}

struct CodeSegments {
    std::span<const u8> text;
    std::span<const u8> rodata;
    std::span<const u8> data;
};

/// Each segment starts on the page after the one before it. The code may end before the last one does.
CodeSegments split_segments(const ExHeaderInfo& exheader, std::span<const u8> code) {
    // Both cuts are clamped: with 3 pages of text and 0x3800 bytes of code, constants of size
    // 0x1000 start at 0x3000 and get 0x800 bytes. A start past the end gives an empty span.
    const auto cut = [&](u64 first_page, const CodeSegmentInfo& segment) {
        const auto rest = code.subspan(std::min<u64>(first_page * segment_page_size, code.size()));
        return rest.first(std::min<u64>(segment.size, rest.size()));
    };
    return {.text = cut(0, exheader.text),
            .rodata = cut(exheader.text.pages, exheader.rodata),
            .data = cut(u64{exheader.text.pages} + exheader.rodata.pages, exheader.data)};
}

GuestModule build_executable_module(const ExHeaderInfo& exheader, std::span<const u8> code,
                                    const std::optional<ModuleFile>& static_crs,
                                    std::span<const ModuleFile> files, const ImportsByModule& imports) {
    const CodeSegments segments = split_segments(exheader, code);
    GuestModule module{.code = {segments.text.begin(), segments.text.end()},
                       .code_base = exheader.text.address};
    module.seeds.push_back({module.code_base, StartKind::EntryPoint});
    if (static_crs) {
        const CroModule& tables = static_crs->tables;
        seed_exports_and_imports(module, tables, imports);
        link_branches(module, tables, tables.external_relocations);
        // These relocations come from the modules' files, but their targets are locations in the
        // executable, so the segments of static.crs resolve them.
        for (const ModuleFile& file : files)
            link_branches(module, tables, file.tables.executable_relocations);
    }
    // Runs after the code is in place, as a word counts as a pointer only if it points into
    // `module.code`.
    seed_pointers(module, segments.rodata);
    seed_pointers(module, segments.data);
    note_constants(module, segments.rodata, exheader.rodata.address);
    return module;
}

/// The address of the word that the relocation fills with an absolute address, if that is in the code.
std::optional<u32> relocated_word(const GuestModule& module, const CroModule& tables,
                                  const CroRelocation& relocation) {
    const std::optional<u32> address = tables.resolve(relocation.target);
    const bool is_absolute = relocation.type == RelocationType::AbsoluteAddress;
    return is_absolute && address && module.contains(*address, 4) ? address : std::nullopt;
}

std::vector<u32> relocated_words(const GuestModule& module, const CroModule& tables) {
    std::vector<u32> words;
    for (const auto* relocations : {&tables.internal_relocations, &tables.external_relocations})
        for (const CroRelocation& relocation : *relocations)
            if (const std::optional<u32> word = relocated_word(module, tables, relocation))
                words.push_back(*word);
    // The walk looks words up by binary search, so the list must ascend. Two relocations that fill
    // the same word leave one entry.
    std::sort(words.begin(), words.end());
    words.erase(std::unique(words.begin(), words.end()), words.end());
    return words;
}

bool is_branch(RelocationType type) {
    return type == RelocationType::ThumbBranch || type == RelocationType::ArmBranch ||
           type == RelocationType::ModifyArmBranch;
}

/// Completes a branch within the module, which is the same wherever the module is loaded.
void complete_branch(GuestModule& module, const CroModule& tables, const CroRelocation& relocation,
                     u32 target) {
    const std::optional<u32> place = tables.resolve(relocation.target);
    if (!place || !module.contains(*place, 4)) return;
    const auto word = fs::cro::relocated_word(relocation.type, module.word(*place), target, *place);
    if (word) base::store(&module.code[*place - module.code_base], *word);
}

/// Writes pointers to the module's own code and constants as if it were loaded at 0, so that discovery can
/// follow them.
void relocate_code_pointers(GuestModule& module, const CroModule& tables) {
    for (const CroRelocation& relocation : tables.internal_relocations) {
        if (relocation.segment >= tables.segments.size()) continue;
        const CroSegment& segment = tables.segments[relocation.segment];
        if (!segment.is_code() && !segment.is_constants()) continue;

        // A segment at 0x1000 and an addend of 0x24 give 0x1024, which is the address when the
        // load address is 0.
        const u32 value = segment.offset + relocation.addend;
        if (is_branch(relocation.type)) {
            // A completed branch gets no seed: the walk can read the target from the instruction.
            complete_branch(module, tables, relocation, value);
            continue;
        }
        if (segment.is_code()) {
            module.seeds.push_back({value, StartKind::RelocationTarget});
            const std::optional<u32> slot = tables.resolve(relocation.target);
            // `slot` has a value only if the segment index in the target is in range, so it must
            // be tested first.
            if (slot && tables.segments[bits(relocation.target, 0, 4)].is_constants())
                module.constant_pointers[*slot] = value;
        }
        // Only absolute words inside the code are written. Pointers to code that lie in other
        // segments reach discovery as seeds.
        if (const std::optional<u32> word = relocated_word(module, tables, relocation))
            base::store(&module.code[*word - module.code_base], value);
    }
}

std::optional<GuestModule> build_cro_module(const ModuleFile& file, const ImportsByModule& imports) {
    const CroModule& tables = file.tables;
    // Only the first code segment that is not empty becomes the module's code. If it reaches past
    // the file's end, the CRO is left out.
    const auto segment =
        std::find_if(tables.segments.begin(), tables.segments.end(),
                     [](const CroSegment& each) { return each.is_code() && each.size != 0; });
    if (segment == tables.segments.end()) return std::nullopt;
    const auto code = base::slice(file.bytes, segment->offset, segment->size);
    if (!code) return std::nullopt;

    // With the segment's offset as the base, the file offsets that `resolve` gives are addresses
    // in this module without conversion.
    GuestModule module{
        .kind = ModuleKind::cro, .code = {code->begin(), code->end()}, .code_base = segment->offset};
    seed_exports_and_imports(module, tables, imports);
    // Set even when the list is empty, which says that no word is an address; a missing list would
    // let any word be taken for one.
    module.relocated_words = relocated_words(module, tables);
    link_branches(module, tables, tables.external_relocations);
    relocate_code_pointers(module, tables);
    return module;
}

} // namespace

base::Result<GuestImage> load_modules(const TitleImage& title, const Replacements& replacements) {
    base::Result<std::vector<u8>> own_code = std::vector<u8>{};
    // With replaced code the title's own is not read, so a failure to read it cannot stop the
    // load.
    if (!replacements.code) own_code = read_code(title);
    TRY(own_code);
    const std::span<const u8> code = replacements.code.value_or(*own_code);
    // A replaced exheader counts only together with replaced code, and only when it is long enough
    // to parse. Otherwise the title's own layout stays in force.
    const bool has_new_layout =
        replacements.code && replacements.exheader && replacements.exheader->size() >= exheader_size;
    const ExHeaderInfo exheader = has_new_layout ? parse_exheader(*replacements.exheader) : title.exheader;

    const std::vector<ModuleFile> files = read_cro_modules(title, replacements.replacement_file);
    const std::optional<ModuleFile> static_crs = read_static_crs(title, replacements.replacement_file);
    const ImportsByModule imports = index_imports(static_crs, files);

    GuestImage image;
    image.push_back(
        {std::string(executable_name), build_executable_module(exheader, code, static_crs, files, imports)});
    for (const ModuleFile& file : files)
        if (std::optional<GuestModule> module = build_cro_module(file, imports))
            image.push_back({file.tables.name, std::move(*module)});
    // Several calls may have added to one list, each in relocation order, while `is_linked_branch`
    // does a binary search.
    for (auto& [name, module] : image)
        std::sort(module.linked_branches.begin(), module.linked_branches.end());
    return image;
}

} // namespace recompiler
