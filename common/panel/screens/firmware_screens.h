// firmware_screens.h: shows how the printer's own firmware is updated, whoever sends it.
#pragma once

// Follows the updates.
void firmware_screens_init();
