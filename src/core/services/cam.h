// The cameras' state. Their service is not built yet.
#pragma once

namespace core {

struct CameraState {};

} // namespace core
