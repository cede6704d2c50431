// This folder lists the fields of every saved record once, for writing and reading alike, in the terms of
// base/compact.h. Files and peers rely on each byte, so whatever is new is saved as a named fact
// (named_facts.h).
//
// Each list first names all members of its struct, so a new member does not compile until it is listed. If
// its name there ends in `_saved_apart`, the member is saved elsewhere, mostly as a named fact. If the name
// begins with `unsaved_`, states do not have the member, and it is read as its default.
#pragma once

#include "core/state/records/gpu.h"
#include "core/state/records/input.h"
#include "core/state/records/kernel.h"
#include "core/state/records/named_facts.h"
#include "core/state/records/pictures.h"
#include "core/state/records/services.h"
#include "core/state/records/sound.h"
#include "core/state/records/tail.h"
#include "core/state/records/wireless.h"
