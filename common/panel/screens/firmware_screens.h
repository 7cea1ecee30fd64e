// firmware_screens.h: shows how the printer's own firmware is updated, whoever sends it.
#pragma once

#include "common/panel/texts/panel_texts.h"

// Follows the updates.
void firmware_screens_init();

// Asks whether to update. Returns true for START, and false for STOP or after two minutes. For any
// thread, and one at a time.
bool firmware_screens_ask(panel_text question);

// An update has ended and changed nothing. Says why for 3 s, and then the panel goes on.
void firmware_screens_end(panel_text reason);
