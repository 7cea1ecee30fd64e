// parser.h: the main loop of PCL XL.
#pragma once

struct STnode;

// Interprets the input up to the end of the job, and returns the event that ends it. All that the
// job has defined is freed, but for downloaded fonts.
int PCLXL(STnode *node);
