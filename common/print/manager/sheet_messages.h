// sheet_messages.h: what the job manager (JOBMGRID) and the print manager (PRINTMGRID) tell each
// other.
//
//     job manager    MSG_JOBSTART   the sheets of another job follow
//     job manager    MSG_PAGESTART  param1: 1 to prompt for manual duplex first, param3: PAGE_DATA.
//                                   One for each sheet.
//     print manager  MSG_PAGEDONE   param2: sheet_outcome, param3: the page. Exactly one for each
//                                   MSG_PAGESTART.
//     job manager    MSG_CANCELJOB  print no more of this job
//     job manager    MSG_JOBEND     after the last MSG_PAGEDONE
//
// The print manager prints a sheet again until it is delivered. It answers sheet_not_printed only
// after MSG_CANCELJOB or a sheet with bad data.
#pragma once

#include "common/print/manager/engine_messages.h"

// The job manager has no more sheets than this unanswered. So the print manager's mailbox never
// fills up, and the two never wait for each other.
constexpr std::uint32_t print_mgr_most_sheets = engine_pages_in_flight + 2;
