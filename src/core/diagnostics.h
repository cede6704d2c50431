// The trail, fault counts and the profile.
#pragma once

struct Diagnostics {};
