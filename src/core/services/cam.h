// The cameras' state. Their service is not built yet.
#pragma once

struct CameraState {};
