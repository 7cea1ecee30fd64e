// scanmech_brivan.h: the product's scan mechanism.
#pragma once

struct scan_mech;

// Fills the table and registers it. The carriage's place is unknown until the self-test.
void smech_brivan_init(scan_mech &mech);

// The feeder has taken paper back after a pause, and hasn't come to the same place again. What the
// lever before the scan line says meanwhile means nothing.
bool smech_paper_retraces();
