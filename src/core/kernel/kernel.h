// Objects, handles and threads.
#pragma once

struct Kernel {};
