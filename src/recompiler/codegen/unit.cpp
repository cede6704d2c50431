#include "recompiler/codegen/unit.h"

#include <set>
#include <utility>

#include "embedded/recomp_frame.h"
#include "embedded/recomp_sections.h"
#include "recompiler/codegen/entries.h"
#include "recompiler/codegen/function.h"
#include "recompiler/codegen/select.h"
#include "recompiler/codegen/text.h"

namespace recompiler {
namespace {

/// A code file closes after the function that brings it to this many guest instructions.
constexpr size_t instructions_per_file = 5000;
/// So many guest instructions are translated at a time: enough to keep every thread busy, and few enough that
/// a stop soon takes effect.
constexpr size_t instructions_per_batch = 50'000;

/// A unit, with the prefix of its symbols and the name of its header.
struct NamedUnit : CodeUnit {
    NamedUnit(const CodeUnit& unit, size_t index)
        : CodeUnit(unit), prefix(unit.module_name ? fmt::format("m{:03}_", index) : ""),
          header(prefix + "functions.h") {}

    std::string prefix;
    std::string header;
};

/// GCC would keep a set of options for each declaration that follows recomp.h's pragma, which takes more time
/// and memory than compiling the code.
std::string with_plain_options(std::string_view declarations) {
    return fmt::format("#pragma GCC push_options\n#pragma GCC reset_options\n{}#pragma GCC pop_options\n",
                       declarations);
}

void declare_tables(std::string& text, const NamedUnit& unit) {
    if (unit.module_name) write_line(text, "extern uint32_t {}base;", unit.prefix);
    write_line(text, "extern RECOMP_HIDDEN uint8_t {}recomp_stale[];", unit.prefix);
    write_line(text, "extern RECOMP_HIDDEN uint32_t {}recomp_starts[];", unit.prefix);
}

void declare_function(std::string& text, std::string_view name) {
    write_line(text, "uint32_t {}(Context *ctx);", name);
}

/// Gathers whole functions into files of a size that compiles in seconds. A file may hold the end of one unit
/// and the start of the next, and declares only what it uses.
class CodeFiles {
public:
    explicit CodeFiles(const CodeFileSink& sink) : sink(sink) {}

    base::Result<void> add(const NamedUnit& unit, const WrittenFunction& function, size_t instructions) {
        if (declared.insert(unit.header).second) declare_tables(declarations, unit);
        for (const std::string_view callee : function.callees)
            if (declared.emplace(callee).second) declare_function(declarations, callee);
        text += function.text;
        instruction_count += instructions;
        if (instruction_count < instructions_per_file) return {};
        return close();
    }

    base::Result<void> close() {
        if (text.empty()) return {};
        std::string contents =
            fmt::format("#include \"recomp.h\"\n{}\n{}", with_plain_options(declarations), text);
        declarations.clear();
        declared.clear();
        text.clear();
        instruction_count = 0;
        return sink({fmt::format("code{:03}.c", closed++), std::move(contents)});
    }

private:
    const CodeFileSink& sink;
    size_t closed = 0;
    std::string declarations;
    std::set<std::string> declared; // functions, and units by their header
    std::string text;
    size_t instruction_count = 0;
};

/// An override for the module "executable" belongs to the executable, which has no module name.
std::vector<OverrideSpec> overrides_of(const CodeUnit& unit, std::span<const OverrideSpec> overrides) {
    std::vector<OverrideSpec> own;
    for (const OverrideSpec& spec : overrides) {
        if (spec.module == executable_name ? !unit.module_name : spec.module == unit.module_name)
            own.push_back(spec);
    }
    return own;
}

/// overrides.h: lets an override call the generated function that it replaces.
class OverridesFile {
public:
    /// Points the unit's calls at the override.
    void take_over(const NamedUnit& unit, const OverrideSpec& spec, FunctionNames& names) {
        const std::string replaced = std::exchange(names[spec.address], spec.override_name);
        if (replaced.empty()) return;
        const u32 start = spec.address & ~1u;
        headers.insert(unit.header);
        write_line(wrappers, "static inline uint32_t {}(Context *ctx) {{", spec.original_name);
        write_indented(wrappers, "ctx->r[15] = {};",
                       unit.module_name ? fmt::format("{}base + {}", unit.prefix, hex_text(start))
                                        : address_text(false, start));
        write_indented(wrappers, "ctx->thumb = {};", spec.address & 1);
        write_indented(wrappers, "return {}(ctx);", replaced);
        write_line(wrappers, "}}\n");
    }

    std::string finish() const {
        std::string text;
        write_line(text, "/* what overrides include, see docs/overrides.md. */\n");
        write_line(text, "#include \"recomp.h\"");
        for (const std::string& header : headers) write_line(text, "#include \"{}\"", header);
        write_line(text, "\n/* the generated functions the overrides replace. */\n");
        write_line(text, "{}", wrappers);
        return text;
    }

private:
    std::set<std::string> headers;
    std::string wrappers;
};

std::string unit_header(const NamedUnit& unit, std::span<const OverrideSpec> overrides,
                        std::span<const KeptFunction> kept) {
    std::string text;
    declare_tables(text, unit);
    for (const OverrideSpec& spec : overrides) declare_function(text, spec.override_name);
    for (const KeptFunction& function : kept) declare_function(text, function.name);
    return with_plain_options(text);
}

size_t instruction_count(const KeptFunction& kept) {
    return kept.function->instructions.size();
}

size_t size_of_batch(std::span<const KeptFunction> kept) {
    size_t size = 0;
    for (size_t count = 0; size < kept.size() && count < instructions_per_batch; ++size)
        count += instruction_count(kept[size]);
    return size;
}

/// The functions' texts move into `code`; the result has the entries of each.
base::Result<std::vector<EntryList>> write_functions(const NamedUnit& unit, const Selection& selection,
                                                     CodeFiles& code, base::WorkPool& pool) {
    const UnitScope scope{unit.code_image, selection.names, unit.prefix, unit.module_name.has_value()};
    std::vector<EntryList> entries;
    for (std::span<const KeptFunction> rest = selection.kept; !rest.empty();) {
        std::vector<WrittenFunction> batch(size_of_batch(rest));
        pool.parallel_for(batch.size(),
                          [&](size_t i) { batch[i] = write_function(scope, rest[i], entries.size() + i); });
        for (size_t i = 0; i < batch.size(); ++i) TRY(code.add(unit, batch[i], instruction_count(rest[i])));
        for (WrittenFunction& written : batch) entries.push_back(std::move(written.entries));
        rest = rest.subspan(batch.size());
    }
    return entries;
}

} // namespace

std::string contract_header() {
    // In the frame, the includes of the sections stand between these two lines.
    constexpr std::string_view before = "/* clang-format off */\n", after = "/* clang-format on */\n";
    constexpr std::string_view frame = embedded::recomp_frame;
    return fmt::format("{}{}{}", frame.substr(0, frame.find(before)), embedded::recomp_sections,
                       frame.substr(frame.find(after) + after.size()));
}

base::Result<std::vector<GeneratedFile>> stream_unit(std::span<const CodeUnit> units,
                                                     std::span<const OverrideSpec> overrides,
                                                     const CodeFileSink& sink, base::WorkPool& pool) {
    std::vector<GeneratedFile> files = {{"recomp.h", contract_header()}};
    EntriesFile entries;
    OverridesFile originals;
    CodeFiles code(sink);

    for (size_t index = 0; index < units.size(); ++index) {
        const NamedUnit unit(units[index], index);
        const std::vector<OverrideSpec> own = overrides_of(unit, overrides);
        Selection selection = select_functions(unit.functions, unit.prefix);
        for (const OverrideSpec& spec : own) originals.take_over(unit, spec, selection.names);
        files.push_back({unit.header, unit_header(unit, own, selection.kept)});

        const auto entry_lists = write_functions(unit, selection, code, pool);
        TRY(entry_lists);
        entries.add_unit({unit.code_image, unit.module_name, unit.prefix, selection.kept, *entry_lists, own});
    }
    TRY(code.close());

    files.push_back({"entries.c", entries.finish()});
    if (!overrides.empty()) files.push_back({"overrides.h", originals.finish()});
    return files;
}

std::vector<GeneratedFile> write_unit(std::span<const CodeUnit> units,
                                      std::span<const OverrideSpec> overrides, base::WorkPool& pool) {
    std::vector<GeneratedFile> code;
    const auto keep = [&](GeneratedFile file) -> base::Result<void> {
        code.push_back(std::move(file));
        return {};
    };
    std::vector<GeneratedFile> files = std::move(*stream_unit(units, overrides, keep, pool));
    for (GeneratedFile& file : code) files.push_back(std::move(file));
    return files;
}

} // namespace recompiler
