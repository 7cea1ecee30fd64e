// copy_oids.h: the OIDs of the copier's page counters, and OID_SCAN_COPY_LIGHT_DARK, which is its
// contrast.
#pragma once

void copy_oids_init();
