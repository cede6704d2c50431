// The Download Play host's state. Its service is not built yet.
#pragma once

struct DlpState {};
