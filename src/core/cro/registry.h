// The relocatable modules that are loaded.
#pragma once

struct CroRegistry {};
