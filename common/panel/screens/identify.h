// identify.h: a network client asks the user which printer it talks to: see
// common/services/ipp/identify.h.
#pragma once

// Whether the question is being asked, so that a display that sleeps has to wake.
bool identify_is_asking();
