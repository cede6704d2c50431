// The translated code that runs in place of the title's own.
#pragma once

struct RecompiledState {};
