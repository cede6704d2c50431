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

/// Gathers whole functions into files of a size that compiles in seconds. A file may hold the end of
/// one unit and the start of the next.
class CodeFiles {
public:
    void add(std::string_view header, std::string_view function, size_t instructions) {
        if (text.empty()) write_line(text, "#include \"recomp.h\"");
        if (included != header) {
            write_line(text, "#include \"{}\"\n", header);
            included = header;
        }
        text += function;
        instruction_count += instructions;
        if (instruction_count >= instructions_per_file) close();
    }

    std::vector<GeneratedFile> finish() {
        if (!text.empty()) close();
        return std::move(files);
    }

private:
    void close() {
        text.shrink_to_fit();
        files.push_back({fmt::format("code{:03}.c", files.size()), std::exchange(text, {})});
        included.clear();
        instruction_count = 0;
    }

    std::vector<GeneratedFile> files;
    std::string text;
    std::string included; // the last unit header that `text` includes
    size_t instruction_count = 0;
};

/// A unit with the names that its symbols and its header go by.
struct NamedUnit : CodeUnit {
    NamedUnit(const CodeUnit& unit, size_t index)
        : CodeUnit(unit), prefix(unit.module_name ? fmt::format("m{:03}_", index) : ""),
          header(prefix + "functions.h") {}

    std::string prefix;
    std::string header;
};

/// An override in the module "executable" is one of the executable's.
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

std::string declarations(const NamedUnit& unit, std::span<const OverrideSpec> overrides,
                         std::span<const KeptFunction> kept) {
    std::string text;
    if (unit.module_name) write_line(text, "extern uint32_t {}base;", unit.prefix);
    write_line(text, "extern RECOMP_HIDDEN uint8_t {}recomp_stale[];", unit.prefix);
    write_line(text, "extern RECOMP_HIDDEN uint32_t {}recomp_starts[];", unit.prefix);
    for (const OverrideSpec& spec : overrides)
        write_line(text, "uint32_t {}(Context *ctx);", spec.override_name);
    for (const KeptFunction& function : kept) write_line(text, "uint32_t {}(Context *ctx);", function.name);
    return text;
}

std::vector<WrittenFunction> write_functions(const NamedUnit& unit, const Selection& selection,
                                             base::WorkPool& pool) {
    const UnitScope scope{unit.code_image, selection.names, unit.prefix, unit.module_name.has_value()};
    std::vector<WrittenFunction> written(selection.kept.size());
    pool.parallel_for(written.size(),
                      [&](size_t i) { written[i] = write_function(scope, selection.kept[i], i); });
    return written;
}

} // namespace

std::string contract_header() {
    // In the frame, the includes of the sections stand between these two lines.
    constexpr std::string_view before = "/* clang-format off */\n", after = "/* clang-format on */\n";
    constexpr std::string_view frame = embedded::recomp_frame;
    return fmt::format("{}{}{}", frame.substr(0, frame.find(before)), embedded::recomp_sections,
                       frame.substr(frame.find(after) + after.size()));
}

std::vector<GeneratedFile> write_unit(std::span<const CodeUnit> units,
                                      std::span<const OverrideSpec> overrides, base::WorkPool& pool) {
    std::vector<GeneratedFile> files = {{"recomp.h", contract_header()}};
    EntriesFile entries;
    OverridesFile originals;
    CodeFiles code;

    for (size_t index = 0; index < units.size(); ++index) {
        const NamedUnit unit(units[index], index);
        const std::vector<OverrideSpec> own = overrides_of(unit, overrides);
        Selection selection = select_functions(unit.functions, unit.prefix);
        for (const OverrideSpec& spec : own) originals.take_over(unit, spec, selection.names);
        files.push_back({unit.header, declarations(unit, own, selection.kept)});

        std::vector<WrittenFunction> written = write_functions(unit, selection, pool);
        for (size_t i = 0; i < written.size(); ++i) {
            // Each text is freed as it is copied: a title's code runs to hundreds of megabytes.
            code.add(unit.header, std::exchange(written[i].text, {}),
                     selection.kept[i].function->instructions.size());
        }
        entries.add_unit({unit.code_image, unit.module_name, unit.prefix, selection.kept, written, own});
    }

    files.push_back({"entries.c", entries.finish()});
    if (!overrides.empty()) files.push_back({"overrides.h", originals.finish()});
    for (GeneratedFile& file : code.finish()) files.push_back(std::move(file));
    return files;
}

} // namespace recompiler
