// indications.h: takes what the ARVO2100's firmware reports by itself. For the thread "bottom half"
// (../transport/transport.h).
//
// `content` is what follows a message's header. After a result other than 0 the driver can't go on
// with the module, and has it switched off and on: see wsm_recovery().
#pragma once

#include "common/base/bytes/byte_reader.h"
#include "common/network/wifi/arvo2100/messages/message_ids.h"

int wsm_indication(std::uint16_t message, unsigned if_id, byte_span content);

// The confirms of frames, which belong to no request.
bool wsm_is_frame_confirm(std::uint16_t message);
int wsm_frame_confirm(std::uint16_t message, byte_span content);

// Forgets the last module's start.
void wsm_indications_reset();
