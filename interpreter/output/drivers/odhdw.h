// odhdw.h: the two output drivers.
#pragma once

#include "interpreter/output/drivers/od.h"

extern const ODdriverOps poqDriverOps;   // hands every page to the host
extern const ODdriverOps nullDriverOps;  // checks and counts pages, for tests of the languages
