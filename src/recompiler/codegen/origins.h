// Describes which guest bytes each function of a unit is made from, as hashed pieces. With them the host
// finds the functions whose code a mod or a patch has changed.
#pragma once

#include <span>
#include <vector>

#include "recompiler/abi/contract.h"
#include "recompiler/codegen/select.h"
#include "recompiler/image/guest_image.h"

namespace recompiler {

struct UnitOrigins {
    std::vector<contract::Piece> pieces;
    std::vector<contract::Origin> functions; // in the order of `kept`
    std::vector<contract::Run> runs;
};

UnitOrigins trace_origins(const GuestModule& image, std::span<const KeptFunction> kept);

} // namespace recompiler
