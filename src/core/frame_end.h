// What happens at the end of a frame.
#pragma once

struct FramePacing {};
