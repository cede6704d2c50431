// The microphone's state. Its service is not built yet.
#pragma once

struct MicState {};
