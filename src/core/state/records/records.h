// This folder lists the fields of every saved record once, for writing and reading alike, in the terms of
// base/compact.h. Files and peers rely on each byte, so what is new goes among the named facts. Each list
// names every member first, so that a new one does not compile until it is saved here. One that named_facts.h
// saves is called `_saved_apart`, and a loaded state starts without those called `unsaved_`.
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
