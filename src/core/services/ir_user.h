// The infrared port with the extra pad.
#pragma once

struct IrUserState {};
