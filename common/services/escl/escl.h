// escl.h: computers and phones scan over HTTP, without a driver: the paths below "/eSCL/".
#pragma once

// Call it after smjob_init().
void escl_scan_init();
