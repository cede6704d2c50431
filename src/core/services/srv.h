// The service manager.
#pragma once

struct SrvState {};
