// The sound processor's service.
#pragma once

struct DspState {};
