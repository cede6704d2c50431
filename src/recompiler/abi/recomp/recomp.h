/* recomp.h: the contract between recompiled code and the emu running it.
 *
 * Every generated C file includes it, and so does hand-written code: overrides, natives and hooks.
 * Each section uses only what stands before it. */
#ifndef RECOMP_H
#define RECOMP_H

#include <math.h>
#include <stdint.h>
#include <string.h>

/* clang-format off */
#include "types.h"
#include "compiler.h"
#include "memory.h"
#include "arithmetic.h"
#include "vfp.h"
#include "control.h"
#include "natives.h"
/* clang-format on */

#endif
