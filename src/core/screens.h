// The screens as pictures for the front end.
#pragma once

struct ShownScreens {};
