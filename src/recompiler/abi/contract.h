// The C++ view of the contract between recompiled code and its host: the context, the callbacks and
// the records that a module library exports. The types are those of the C header that every build
// compiles, and are documented there (recomp/types.h). None of its macros reaches a C++ file.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "base/types.h"

namespace contract {

#include "recompiler/abi/recomp/types.h"

inline constexpr u32 recomp_abi = RECOMP_ABI;
inline constexpr u32 recomp_trail = RECOMP_TRAIL;
inline constexpr u32 no_origin = NO_ORIGIN;
inline constexpr u32 no_start = NO_START;

#undef RECOMP_ABI
#undef RECOMP_TRAIL
#undef RECOMP_STOPPED
#undef NO_ORIGIN
#undef NO_START

/// The generation of the code that this recompiler writes. An older library is worth building again.
inline constexpr u32 recomp_generation = 9;

/// The tables of a recompiled title, as a library exports them or as they are linked into the program.
struct LinkedTitle {
    u64 program_id = 0;
    const Entry* entries = nullptr;
    const Module* modules = nullptr;
    const Origins* origins = nullptr; // the executable's, then one for each module
    u32 abi = 0;
    u32 entry_count = 0;
    u32 module_count = 0;
    u32 generation = 0;
};

// Libraries built earlier rely on every one of these.
static_assert(sizeof(Context) == 464);
static_assert(offsetof(Context, r) == 0);
static_assert(offsetof(Context, n) == 64);
static_assert(offsetof(Context, z) == 65);
static_assert(offsetof(Context, c) == 66);
static_assert(offsetof(Context, v) == 67);
static_assert(offsetof(Context, q) == 68);
static_assert(offsetof(Context, thumb) == 69);
static_assert(offsetof(Context, ge) == 70);
static_assert(offsetof(Context, exclusive) == 71);
static_assert(offsetof(Context, budget) == 72);
static_assert(offsetof(Context, exit) == 76);
static_assert(offsetof(Context, svc) == 80);
static_assert(offsetof(Context, depth) == 84);
static_assert(offsetof(Context, exclusive_address) == 88);
static_assert(offsetof(Context, tls) == 92);
static_assert(offsetof(Context, read_pages) == 96);
static_assert(offsetof(Context, write_pages) == 104);
static_assert(offsetof(Context, vfp) == 112);
static_assert(offsetof(Context, fpscr) == 120);
static_assert(offsetof(Context, host) == 128);
static_assert(offsetof(Context, user) == 136);
static_assert(offsetof(Context, stack_limit) == 144);
static_assert(offsetof(Context, tick_end) == 152);
static_assert(offsetof(Context, tick_last) == 160);
static_assert(offsetof(Context, tick_floor) == 168);
static_assert(offsetof(Context, tick_cost) == 172);
static_assert(offsetof(Context, tick_at) == 176);
static_assert(offsetof(Context, ticks) == 180);
static_assert(offsetof(Context, wait_at) == 184);
static_assert(offsetof(Context, release_at) == 188);
static_assert(offsetof(Context, held) == 192);
static_assert(offsetof(Context, holding) == 196);
static_assert(offsetof(Context, held_floor) == 200);
static_assert(offsetof(Context, done) == 204);
static_assert(offsetof(Context, trail) == 208);

static_assert(sizeof(Host) == 72);
static_assert(offsetof(Host, read8) == 0);
static_assert(offsetof(Host, read16) == 8);
static_assert(offsetof(Host, read32) == 16);
static_assert(offsetof(Host, write8) == 24);
static_assert(offsetof(Host, write16) == 32);
static_assert(offsetof(Host, write32) == 40);
static_assert(offsetof(Host, interpret) == 48);
static_assert(offsetof(Host, lookup) == 56);
static_assert(offsetof(Host, svc) == 64);

static_assert(sizeof(Entry) == 16);
static_assert(offsetof(Entry, address) == 0);
static_assert(offsetof(Entry, code) == 8);

static_assert(sizeof(Module) == 32);
static_assert(offsetof(Module, name) == 0);
static_assert(offsetof(Module, base) == 8);
static_assert(offsetof(Module, size) == 16);
static_assert(offsetof(Module, count) == 20);
static_assert(offsetof(Module, entries) == 24);

static_assert(sizeof(Piece) == 16);
static_assert(offsetof(Piece, start) == 0);
static_assert(offsetof(Piece, end) == 4);
static_assert(offsetof(Piece, hash) == 8);

static_assert(sizeof(Run) == 8);
static_assert(offsetof(Run, first) == 0);
static_assert(offsetof(Run, end) == 4);

static_assert(sizeof(Origin) == 12);
static_assert(offsetof(Origin, first) == 0);
static_assert(offsetof(Origin, count) == 4);
static_assert(offsetof(Origin, start) == 8);

static_assert(sizeof(Origins) == 56);
static_assert(offsetof(Origins, count) == 0);
static_assert(offsetof(Origins, piece_count) == 4);
static_assert(offsetof(Origins, pieces) == 8);
static_assert(offsetof(Origins, functions) == 16);
static_assert(offsetof(Origins, runs) == 24);
static_assert(offsetof(Origins, owners) == 32);
static_assert(offsetof(Origins, stale) == 40);
static_assert(offsetof(Origins, starts) == 48);

} // namespace contract
