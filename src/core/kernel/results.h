// The result codes of system calls.
#pragma once

#include "core/result_code.h"

namespace core {

namespace svc_result {

inline constexpr ResultCode success{0};
inline constexpr ResultCode timed_out{0x09401BFE};
/// The handle is unknown, or names an object of the wrong kind.
inline constexpr ResultCode invalid_handle{0xD8E007F7};
inline constexpr ResultCode invalid_operation{0xD8E00405};
/// The calling thread does not own the mutex.
inline constexpr ResultCode not_the_owner{0xD8E0041F};
inline constexpr ResultCode not_implemented{0xD8C003FF};
inline constexpr ResultCode out_of_memory{0xD86007F3};
inline constexpr ResultCode unaligned_size{0xE0E01BF2};
inline constexpr ResultCode unmapped_address{0xE0E01BF5};

} // namespace svc_result

} // namespace core
