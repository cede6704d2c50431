// The colour converter's state. Its service is not built yet.
#pragma once

struct Y2rParams {};
