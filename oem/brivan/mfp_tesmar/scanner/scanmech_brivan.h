// scanmech_brivan.h: the product's scan mechanism.
#pragma once

struct scan_mech;

// Fills the table and registers it, and sets up what the mechanism needs: motors, sensors and the
// debug command "smech". The carriage's place is unknown until the self-test.
void smech_brivan_init(scan_mech &mech);

// True from the beginning of a pause in a scan from the feeder until the paper has come to the same
// place again. An edge that the lever before the scan line feels meanwhile will pass it once more.
bool smech_paper_retraces();
