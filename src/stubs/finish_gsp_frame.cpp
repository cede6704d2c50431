// An empty body that never reads its argument, so a declaration suffices.
struct System;

void finish_gsp_frame(System&) {}
