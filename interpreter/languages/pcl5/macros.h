// macros.h: plays macros.
//
// An executed macro changes the environment permanently. A call restores everything but the cursor,
// its stack, and the colour components that wait for ESC * v I. An overlay plays at the end of each
// page, in the default environment.
#pragma once

#include "common/base/bytes/byte_reader.h"

// Plays any PCL 5 data as an overlay. The cursor stays where it was.
void HPRunOverlay(byte_span body);

// These concern the macro that the job has enabled as overlay. It isn't played within an overlay.
void HPPlayOverlay();
void HPDisableOverlay();
