// Titles on the whole console, where falling back to the interpreter and system calls have their real cost.
#pragma once

#include <span>
#include <string_view>

#include "support/native_title.h"

/// For one workload: how much its first build interprets, and its time with every second function missing.
/// `request` is the title's own record, mark included.
void compare_on_console(std::string_view name, std::span<const u8> request, const NativeTitle& title);

/// How fast a title runs that yields, polls or makes one of several cheap system calls at some rate. A call
/// takes about 15 instructions, besides the work between two calls.
void measure_system_calls();
