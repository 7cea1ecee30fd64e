// firmware_screens.h: shows how the printer's own firmware is updated, whoever sends it. The update
// of the panel's firmware (panel_update.h) uses the question and the end, too.
#pragma once

#include "common/panel/texts/panel_texts.h"

// Follows the updates.
void firmware_screens_init();

// Asks whether to update. Returns true for START. For STOP, or after two minutes, says that the
// update is cancelled, and returns false. For any thread, and one at a time.
bool firmware_screens_ask(panel_text question);

// An update has ended and changed nothing. Returns at once; the panel says why for 3 s, and goes
// on.
void firmware_screens_end(panel_text reason);
