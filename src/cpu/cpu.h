// The processor's registers.
#pragma once

struct Cpu {};
