// allocator_reports.h: where the memory went. All reports go to the interpreter's console.
#pragma once

void bitfieldHeapSummary();
void bitfieldFragReport(int withHistogram);
void bitfieldListMemory(int withFree);
void bitfieldWalk();
void bitfieldDumpBitmap();

// Used or free memory by the size of its pieces: order 1 sorts by that size, 2 by the total.
void bitfieldSizeReport(int used, int order);
