// identify.h: shows on the panel which printer a client means.
#pragma once

// Waits for the OK key, half a minute at most, or until the panel has something else to show.
// Returns 0 when the key was pressed, else -1; at once when the panel is busy. The panel defines
// this.
int airprn_identify();
