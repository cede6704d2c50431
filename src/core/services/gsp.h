// The GPU service.
#pragma once

struct GspState {};
