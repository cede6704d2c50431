// The module loader's service.
#pragma once

struct LdrRoState {};
