// The clocks and counters of the run loop.
#pragma once

struct RunClocks {};
