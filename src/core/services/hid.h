// The input service.
#pragma once

struct HidState {};
