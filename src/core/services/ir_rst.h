// The C-stick service.
#pragma once

struct IrRstState {};
