// escl.h: computers and phones scan over HTTP, without a driver: the paths below "/eSCL/".
#pragma once

// After the network job manager.
void escl_scan_init();
