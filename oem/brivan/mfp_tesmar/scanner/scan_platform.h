// scan_platform.h: which mechanism the scanner starts with.
#pragma once

// For tests that need no moving parts: the start is much shorter without them. Call it before the
// scanner starts.
void scanplat_use_null_mech(bool on);
