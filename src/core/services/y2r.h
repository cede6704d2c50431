// The colour converter's state. Its service is not built yet.
#pragma once

namespace core {

struct Y2rParams {};

} // namespace core
