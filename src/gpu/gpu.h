// The console's GPU.
#pragma once

struct Gpu {};
