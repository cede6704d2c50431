// Local wireless play's state. Its service is not built yet.
#pragma once

struct UdsState {};
