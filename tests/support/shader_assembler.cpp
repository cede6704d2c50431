/*
 * Turns shader text into instruction words and a table of operand descriptors. `Assembler` first
 * splits the whole text into statements and notes the labels, so that `assemble` can resolve a
 * jump to a label further down. Each statement becomes its opcode bits joined with the fields that
 * `flow` or `arithmetic` computes. Masks, swizzles and signs go into descriptors, which
 * instructions with equal ones share, and the word holds only the slot number.
 */
#include "support/shader_assembler.h"

#include <algorithm>
#include <map>
#include <sstream>
#include <stdexcept>

using namespace gpu;

namespace {

using enum PicaOpcode;
using Statement = std::vector<std::string>;

// The position is the encoded value, so the order of `names` is part of the instruction format.
u32 position_in(std::initializer_list<std::string_view> names, std::string_view name) {
    const auto found = std::find(names.begin(), names.end(), name);
    if (found == names.end()) throw std::invalid_argument("not understood in a shader: " + std::string(name));
    return static_cast<u32>(found - names.begin());
}

u32 component_number(char letter) {
    return position_in({"x", "y", "z", "w"}, {&letter, 1});
}

// Skips a sign and letters and stops at the next character that is no digit: "-v12.xy" gives 12.
// Without a digit `substr` throws.
u32 number_in(const std::string& token) {
    return static_cast<u32>(std::stoul(token.substr(token.find_first_of("0123456789"))));
}

u32 opcode_bits(const std::string& name) {
    // The lowest matching code wins. `arithmetic` relies on that where a destination at bit 24
    // reaches into these six bits.
    for (u32 code = 0; code < 64; ++code)
        if (opcode_text(code << 26) == name) return code << 26;
    throw std::invalid_argument("no such shader opcode: " + name);
}

struct Operand {
    explicit Operand(std::string text) : negate(text.starts_with('-')) {
        // The bracket is cut out first, as its own dot would pass for the start of a swizzle. In
        // "c4[a0.y]" it gives 2 and leaves "c4".
        if (const size_t open = text.find('['); open != text.npos) {
            const size_t length = text.find(']') - open + 1;
            relative = 1 + position_in({"[a0.x]", "[a0.y]", "[aL]"}, text.substr(open, length));
            text.erase(open, length);
        }
        if (const size_t dot = text.find('.'); dot != text.npos) letters = text.substr(dot + 1);
        const char file = text[negate];
        index = number_in(text) + (file == 'r' ? first_temporary : file == 'c' ? first_uniform : 0);
    }

    u32 write_mask() const {
        u32 mask = 0;
        for (const char letter : letters) mask |= 8 >> component_number(letter);
        return mask;
    }

    u32 sign_and_swizzle() const {
        u32 swizzle = 0;
        // "-v0.wzyx" gives the swizzle 3, 2, 1, 0, which is 228, and 457 with the sign bit.
        for (size_t i = 0; i < 4; ++i)
            swizzle = swizzle << 2 | component_number(letters[std::min(i, letters.size() - 1)]);
        return swizzle << 1 | negate;
    }

    bool negate;
    u32 index = 0;
    u32 relative = 0;
    std::string letters = "xyzw";
};

/// The bits of "x", "!y", "x|!y", "b3" or "i0".
u32 test_bits(const std::string& test) {
    const auto has = [&](const char* part) { return test.find(part) != test.npos; };
    if (has("b") || has("i")) return number_in(test) << 22 | has("!");
    // A joined test also contains a letter, so the joins are looked for first. "x|!y" gives 1 <<
    // 25 alone.
    const u32 join = has("|") ? 0 : has("&") ? 1 : has("x") ? 2 : 3;
    return u32{!has("!x")} << 25 | u32{!has("!y")} << 24 | join << 22;
}

class Assembler {
public:
    explicit Assembler(std::string text) {
        std::replace(text.begin(), text.end(), ';', '\n');
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);) read_line(line);
    }

    ShaderCode assemble() {
        for (const Statement& statement : statements) {
            const u32 word = opcode_bits(statement[0]);
            const PicaOpcode opcode = decode_opcode(word);
            code.words.push_back(word |
                                 (is_flow(opcode) ? flow(opcode, statement) : arithmetic(opcode, statement)));
        }
        return code;
    }

private:
    // A label takes the index of the next statement, so one at the very end points just past the
    // program.
    void read_line(const std::string& line) {
        Statement statement;
        std::istringstream tokens(line);
        for (std::string token; tokens >> token;) {
            if (token.ends_with(':'))
                labels[token.substr(0, token.size() - 1)] = static_cast<u32>(statements.size());
            else
                statement.push_back(token);
        }
        if (!statement.empty()) statements.push_back(statement);
    }

    u32 flow(PicaOpcode opcode, const Statement& s) const {
        const auto label = [&](size_t i) { return labels.at(s.at(i)); };
        // A start and a count: labels at 5 and 8 give 5 << 10 | 3.
        const auto range = [&](size_t i) { return label(i) << 10 | (label(i + 1) - label(i)); };
        switch (opcode) {
        case Call: return range(1);
        case CallC:
        case CallU:
        case IfC:
        case IfU: return test_bits(s.at(1)) | range(2);
        case JmpC:
        case JmpU: return test_bits(s.at(1)) | label(2) << 10;
        // A loop names its last instruction, not the one after it.
        case Loop: return test_bits(s.at(1)) | (label(2) - 1) << 10;
        case BreakC: return test_bits(s.at(1));
        // Only the number of tokens counts here, so "reversed" needs a word before it.
        case SetEmit: return number_in(s.at(1)) << 24 | u32{s.size() > 2} << 23 | u32{s.size() > 3} << 22;
        default: return 0;
        }
    }

    u32 arithmetic(PicaOpcode opcode, const Statement& s) {
        if (opcode == Unknown) return 0;
        const Operand dest(opcode == Cmp ? "o0" : s.at(1));
        std::vector<Operand> sources(s.begin() + (opcode == Cmp ? 3 : 2), s.end());
        sources.resize(3, Operand("v0"));
        const u32 a = sources[0].index, b = sources[1].index, c = sources[2].index;
        // One field serves the three sources, so only one of them may have a bracket: 1 | 2 would
        // read as 3, which is `[aL]`.
        const u32 relative = sources[0].relative | sources[1].relative | sources[2].relative;
        const u32 slot =
            descriptor_slot(dest.write_mask() | sources[0].sign_and_swizzle() << 4 |
                            sources[1].sign_and_swizzle() << 13 | sources[2].sign_and_swizzle() << 22);

        if (has_three_sources(opcode))
            return dest.index << 24 | relative << 22 | a << 17 | b << (opcode == Mad ? 10 : 12) | c << 5 |
                   slot;
        // The inverted forms give the wider, seven-bit field to the second source instead of the
        // first. The test counts on the order of the opcodes in the enum.
        const bool inverted = opcode >= DphI && opcode <= SltI;
        // "lt ge" gives 2 << 3 | 5 = 21, in the place of a destination.
        const u32 head = opcode == Cmp ? comparison(s[1]) << 3 | comparison(s[2]) : dest.index;
        return head << 21 | relative << 19 | a << (inverted ? 14 : 12) | b << 7 | slot;
    }

    static u32 comparison(const std::string& name) {
        return position_in({"eq", "ne", "lt", "le", "gt", "ge", "always"}, name);
    }

    u32 descriptor_slot(u32 descriptor) {
        auto& known = code.descriptors;
        const auto slot = static_cast<u32>(std::find(known.begin(), known.end(), descriptor) - known.begin());
        if (slot == known.size()) known.push_back(descriptor);
        // A word with three sources has five bits for the slot, hence 32.
        if (slot >= 32) throw std::invalid_argument("more descriptors than a Mad can name");
        return slot;
    }

    std::vector<Statement> statements;
    std::map<std::string, u32> labels;
    ShaderCode code;
};

} // namespace

ShaderCode assemble_shader(std::string_view text) {
    return Assembler(std::string(text)).assemble();
}

ShaderUnit unit_with_program(const ShaderCode& code) {
    ShaderUnit unit;
    std::copy(code.words.begin(), code.words.end(), unit.program.begin());
    std::copy(code.descriptors.begin(), code.descriptors.end(), unit.operand_descriptors.begin());
    prepare_shader_unit(unit);
    return unit;
}
