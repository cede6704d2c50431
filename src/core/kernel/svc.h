// The system-call dispatcher.
#pragma once

struct SvcState {};
