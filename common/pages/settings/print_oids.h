// print_oids.h: the OIDs of the page counters, of the printer's location and contact, and of what
// the machine can do.
#pragma once

void print_oids_init();
