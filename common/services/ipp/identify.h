// identify.h: shows on the panel which printer a client means.
#pragma once

// Waits for the OK key, half a minute at most. Returns 0 when it was pressed, else -1; at once when
// the panel is busy.
int airprn_identify();
