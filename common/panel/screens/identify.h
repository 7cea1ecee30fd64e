// identify.h: a network client asks the user which printer it talks to: see
// common/services/ipp/identify.h.
#pragma once

// Whether the question waits for a display that sleeps.
bool identify_wakes();
