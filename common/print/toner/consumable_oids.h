// consumable_oids.h: the cartridge's model, level and counters as OIDs.
#pragma once

void consumable_oids_init();
