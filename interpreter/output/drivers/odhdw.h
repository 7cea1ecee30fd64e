// odhdw.h: the two output drivers.
#pragma once

#include "interpreter/output/drivers/od.h"

extern const ODdriverOps poqDriverOps;   // hands every page to the host
extern const ODdriverOps nullDriverOps;  // checks and counts pages, for tests of the languages

// Trace levels of the null driver, in the mask of DBGENGINE.
constexpr std::uint32_t NULL_TRACE_PAGES = 0x40;
constexpr std::uint32_t NULL_TRACE_BANDS = 0x80;
