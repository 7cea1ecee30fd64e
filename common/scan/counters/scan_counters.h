// scan_counters.h: how many pages were copied and scanned. Others read the counters as OIDs.
#pragma once

void scan_counter_oids_init();
