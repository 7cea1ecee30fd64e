// copy_oids.h: the OIDs of the copier's page counters, and of its contrast, which is called
// lightness there.
#pragma once

void copy_oids_init();
