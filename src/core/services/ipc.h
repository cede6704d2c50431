// Command buffers and their routing.
#pragma once

struct IpcState {};
