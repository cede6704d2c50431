// The microphone's state. Its service is not built yet.
#pragma once

namespace core {

struct MicState {};

} // namespace core
