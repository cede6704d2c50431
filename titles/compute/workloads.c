#define WORKLOADS arm_workloads
#include "workloads.h"
