// consumables.h: what the printer uses up.
#pragma once

// How many toner cartridges the printer has.
unsigned consumable_get_num_consumables();
