// The passing-by message service.
#pragma once

struct CecdState {};
