#define WORKLOADS thumb_workloads
#include "workloads.h"
