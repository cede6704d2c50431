// Skipping guest time in idle loops.
#pragma once

struct IdleWatch {};
