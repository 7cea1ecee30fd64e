// copy_oids.h: the OIDs of the copier's page counters and of its lightness.
#pragma once

void copy_oids_init();
