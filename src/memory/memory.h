// Guest memory.
#pragma once

struct Memory {};
