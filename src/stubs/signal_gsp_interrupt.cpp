/*
 * Drops the interrupt: neither argument has a name or is read.
 */
#include "core/services/gsp.h"

void signal_gsp_interrupt(System&, GspInterrupt) {}
