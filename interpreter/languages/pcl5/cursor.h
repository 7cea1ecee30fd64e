// cursor.h: PCL 5's cursor, in piu and in the frame of the print direction.
#pragma once

#include <cstdint>

#include "interpreter/languages/pcl5/commands.h"

int HPGetX();
int HPGetY();
void HPSetX(int x);
void HPSetY(int y);  // `cursorY_piu` too

// These keep the cursor on the page. An absolute y counts from the top margin. With `overflow`, a
// relative move beyond the bottom goes on on the next page.
void HPSetHorizontal(std::int64_t pos, HPsign rel);
void HPSetVertical(std::int64_t pos, HPsign rel, bool overflow);

void HPCarriageReturn();
void HPGoingDown(bool half);  // a line feed
void HPHomeRow();             // to the first line
int HPFirstLine();

// Text stops at the right margin, unless the cursor was put beyond it.
void HPSetRightLimit(bool beyondMargin = false);
