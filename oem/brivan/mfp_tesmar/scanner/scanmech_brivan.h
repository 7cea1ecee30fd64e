// scanmech_brivan.h: the product's scan mechanism.
#pragma once

struct scan_mech;

// Fills the table and registers it. The carriage's place is unknown until the self-test.
void smech_brivan_init(scan_mech &mech);

// Since a pause began, the paper hasn't come to the same place again. An edge that the lever before
// the scan line feels meanwhile will pass it once more.
bool smech_paper_retraces();
