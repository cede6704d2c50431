// The applet service.
#pragma once

struct AptState {};
