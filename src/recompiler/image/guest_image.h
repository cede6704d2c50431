// A title's code as the recompiler sees it: the executable and its relocatable modules, each with
// its code bytes and the addresses that discovery starts from. Plain values, shared read-only by
// discovery and code generation.
#pragma once

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"

namespace recompiler {

/// Where the start of a function came from.
enum class StartKind : u8 {
    EntryPoint,
    Traced,  // the target of a call, or of a branch taken for a tail call
    Pointer, // a word that holds a code address; it may be a number that only looks like one
    Export,
    RelocationTarget,
    Import,
    Gap, // proposed by the scan over bytes that nobody claimed
    Override,
    Hint,
};

struct Seed {
    u32 value = 0; // bit 0 set for Thumb
    StartKind kind = StartKind::EntryPoint;

    bool operator==(const Seed&) const = default;
};

enum class ModuleKind : u8 { executable, cro };

/// The executable's addresses are guest addresses. A CRO's are offsets from its first byte as
/// loaded; generated code adds the load address at run time.
struct GuestModule {
    ModuleKind kind = ModuleKind::executable;
    /// CRO only, ascending: the code words that relocations turn into absolute addresses.
    std::optional<std::vector<u32>> relocated_words;
    /// Ascending: the calls and jumps whose targets the console writes when it links modules.
    std::vector<u32> linked_branches;
    std::vector<u8> code;
    u32 code_base = 0;
    std::vector<Seed> seeds;
    /// The words among the constants that hold a code address, by their own address. Some are jump tables.
    std::map<u32, u32> constant_pointers;
    /// The executable's constants. Some are jump tables that count instructions.
    std::vector<u8> constants;
    u32 constants_base = 0;

    /// Whether all `size` bytes at `address` are code bytes.
    bool contains(u32 address, u32 size = 1) const {
        return address >= code_base && u64{address - code_base} + size <= code.size();
    }

    bool is_linked_branch(u32 address) const {
        return std::binary_search(linked_branches.begin(), linked_branches.end(), address);
    }

    /// These two read bytes that the caller knows to be inside.
    u16 halfword(u32 address) const {
        const u8* at = &code[address - code_base];
        return static_cast<u16>(at[0] | at[1] << 8);
    }
    u32 word(u32 address) const { return halfword(address) | u32{halfword(address + 2)} << 16; }
};

struct NamedModule {
    std::string name; // a CRO's comes from its file: any text at all
    GuestModule module;
};

inline constexpr std::string_view executable_name = "executable";

/// The executable first, then every CRO that has code, in the order found.
using GuestImage = std::vector<NamedModule>;

} // namespace recompiler
