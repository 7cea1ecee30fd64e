// cursor.h: PCL 5's cursor, in piu and in the frame of the print direction.
#pragma once

#include <cstdint>

#include "interpreter/graphics/page/cursor.h"
#include "interpreter/languages/pcl5/commands.h"

int HPGetX();
int HPGetY();
void HPSetX(int x);
void HPSetY(int y);  // also sets `cursorY_piu` (state.h)

// These keep the cursor on the page. With a sign, `pos` is a distance, else a position; a vertical
// one counts from the top margin. With `overflow`, a relative move beyond the bottom continues on
// the next page.
void HPSetHorizontal(std::int64_t pos, HPsign rel);
void HPSetVertical(std::int64_t pos, HPsign rel, bool overflow);

void HPCarriageReturn();
void HPGoingDown(bool half);  // a line feed, or half of one; below the text it ejects the page
void HPHomeRow();             // to the first line
int HPFirstLine();            // the y of its baseline

// Text stops at the right margin, unless the cursor was put beyond it.
void HPSetRightLimit(bool beyondMargin = false);

// The farthest positions of the cursor: one unit beyond the logical page.
int HPRightEdge();
int HPBottomEdge();

// Moves right as a blank of that width would, underlining included.
void HPUnderlineGap(int width);

// While one exists, the cursor lands on whole PCL units, as it does after a character.
struct HPcursorSnap {
    HPcursorSnap() { PDI1setCursorSnap(true); }
    ~HPcursorSnap() { PDI1setCursorSnap(false); }
};
