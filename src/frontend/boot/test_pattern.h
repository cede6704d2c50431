// A picture that needs no title, to try the way from guest memory to the window.
#pragma once

struct System;

/// Makes the top screen of a fresh console red and the bottom one blue.
void show_test_pattern(System& system);
