// The background download service.
#pragma once

struct BossState {};
