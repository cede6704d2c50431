// Local wireless play's state. Its service is not built yet.
#pragma once

namespace core {

struct UdsState {};

} // namespace core
