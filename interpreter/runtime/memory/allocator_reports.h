// allocator_reports.h: where the memory went. All reports go to the interpreter's console.
#pragma once

void bitfieldHeapSummary();                  // totals
void bitfieldFragReport(int withHistogram);  // into how many spans the free memory is broken
void bitfieldListMemory(int withFree);       // each allocation with its owner, and free spans
void bitfieldWalk();        // each allocation and each free span, then their counts
void bitfieldDumpBitmap();  // each block's bit, when the module's warnings are on

// Used (1) or free (0) memory, with a line for the pieces of one size and owner.
constexpr int PM_SORT_BY_SIZE = 1;   // of one piece
constexpr int PM_SORT_BY_TOTAL = 2;  // of all pieces in the line
void bitfieldSizeReport(int used, int order);
