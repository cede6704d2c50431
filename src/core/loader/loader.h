// The loaded title and its add-on content.
#pragma once

struct LoadedTitle {};
