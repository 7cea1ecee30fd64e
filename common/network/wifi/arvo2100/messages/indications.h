// indications.h: what the ARVO2100's firmware reports by itself. In the bottom half.
//
// `content` is what follows a message's header. Results other than 0 mean that the module is
// confused.
#pragma once

#include "common/base/bytes/byte_reader.h"

int wsm_indication(std::uint16_t message, unsigned if_id, byte_span content);

// The confirms of frames, which belong to no request.
bool wsm_is_frame_confirm(std::uint16_t message);
int wsm_frame_confirm(std::uint16_t message, byte_span content);

// Forgets the last module's start.
void wsm_indications_reset();
