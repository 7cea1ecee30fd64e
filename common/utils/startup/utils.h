// utils.h: starts the utilities.
#pragma once

// Registers the commands of the utilities.
void utils_init();

// How many toner cartridges the printer has.
unsigned consumable_get_num_consumables();
