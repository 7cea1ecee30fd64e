// indications.h: takes what the ARVO2100's firmware reports by itself. For the thread "bottom half"
// (../transport/transport.h).
//
// `content` is what follows a message's header. After a result other than 0 the driver can't go on
// with the module, and has it switched off and on: see wsm_recovery().
#pragma once

#include "common/base/bytes/byte_reader.h"

// The messages that answer no request. The firmware has more, which the driver ignores.
enum wsm_report : std::uint16_t {
    WSM_TX_CONFIRM = 0x0404,
    WSM_MULTI_TX_CONFIRM = 0x041E,
    WSM_MULTI_TX_RATE_CONFIRM = 0x041F,
    WSM_EXCEPTION = 0x0800,  // the firmware has run into an error
    WSM_STARTUP = 0x0801,
    WSM_RECEIVE = 0x0804,
    WSM_EVENT = 0x0805,
    WSM_SCAN_COMPLETE = 0x0806,
    WSM_SUSPEND_RESUME = 0x080C,
    WSM_LMAC_LOG = 0x0810,
};

int wsm_indication(std::uint16_t message, unsigned if_id, byte_span content);

// The confirms of frames, which belong to no request.
bool wsm_is_frame_confirm(std::uint16_t message);
int wsm_frame_confirm(std::uint16_t message, byte_span content);

// Forgets the last module's start.
void wsm_indications_reset();
