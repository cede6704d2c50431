// The 32-bit result that the kernel and the services give a title: in r0 after a system call, in the second
// word of a reply. 0 is success. Which failure gives which code is the business of whoever reports it.
#pragma once

#include <string>

#include <fmt/format.h>

#include "base/types.h"

namespace core {

struct ResultCode {
    u32 raw = 0;

    constexpr u32 level() const { return bits(raw, 27, 5); }
    constexpr u32 summary() const { return bits(raw, 21, 6); }
    constexpr u32 module() const { return bits(raw, 10, 8); }
    constexpr u32 desc() const { return bits(raw, 0, 10); }

    bool operator==(const ResultCode&) const = default;
};

/// The raw value together with its fields.
inline std::string debug_text(ResultCode code) {
    return fmt::format("ResultCode(0x{:08X} level={} summary={} module={} desc={})", code.raw, code.level(),
                       code.summary(), code.module(), code.desc());
}

} // namespace core

/// `{}` prints the raw value in hexadecimal.
template <> struct fmt::formatter<core::ResultCode> : fmt::formatter<fmt::string_view> {
    auto format(core::ResultCode code, format_context& context) const {
        return fmt::format_to(context.out(), "0x{:08X}", code.raw);
    }
};
