// The Download Play host's state. Its service is not built yet.
#pragma once

namespace core {

struct DlpState {};

} // namespace core
