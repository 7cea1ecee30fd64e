// engine_messages.h: what the print manager (PRINTMGRID) and the engine (ENGINEID) tell each other.
//
// For each sheet:
//
//     manager  MSG_PAGEPRESTART      param3: PAGE_DATA. Only one is open at a time.
//     engine   MSG_PAGEPRESTART_RSP  param2: engine_answer. It wakes up, and answers when it can
//                                    take this page: after paper-out, a jam or an empty cartridge
//                                    that may be much later.
//     manager  MSG_PAGESTART         param3: the same page
//     engine   MSG_PAGEDELIVERYDONE  param2: sheet_outcome, param3: the page. Exactly one for each
//                                    MSG_PAGESTART, in their order.
//
// The page is whole, has its paper, type and density filled in, and stays the job manager's. The
// engine only reads it, until it has refused or returned it. Copies are the same page again, so one
// page may be in the engine twice.
//
// A stall keeps the sheets in order. When the engine can't deliver a sheet, it returns that page
// and all behind it as not printed, and is stalled: it refuses the open and every further
// MSG_PAGEPRESTART, and returns every MSG_PAGESTART, at once. When the manager has all pages back
// it sends MSG_ERRCLEAR, which ends the stall (not the error), and begins again with the first
// sheet that wasn't delivered.
//
//     manager  MSG_CANCELPAGE        stalls the engine on purpose. Sheets that are picked already
//                                    are finished and returned first. MSG_ERRCLEAR follows.
//
// At any time:
//
//     engine   MSG_CREDITUPDATE      param1: how many pages it holds at once, from now on. The
//                                    manager begins with 0.
//     engine   MSG_STATUSUPDATE      param1: its most important print_status word, on each change
//     engine   MSG_TRAYCONFIG        param1: 1 when the tray holds paper, else 0. At the start and
//                                    on each change; a change to 1 answers the manual-duplex
//                                    prompt.
//     panel    MSG_USER_ERR_RECOVERY to the engine: try again after a feed jam. After paper-out the
//                                    engine goes on by itself.
//     panel    MSG_USER_INPUT        to the manager: answers the manual-duplex prompt
//     engine   MSG_PAPER_ADDED       paper was added to a tray that wasn't empty; answers it too
//
// The manager counts the pages, and reports "printing", "cancelling" and the prompt itself.
#pragma once

#include <cstdint>

#include "common/pages/job/print_records.h"
#include "common/pages/status/status_words.h"
#include "common/system/router/router.h"

constexpr std::uint32_t engine_pages_in_flight = 2;

enum engine_answer : std::uint32_t { engine_accepts, engine_refuses };

enum sheet_outcome : std::uint32_t {
    sheet_delivered,
    sheet_not_printed,  // it is printed again
    // After these two the engine stalls too, and the job is aborted.
    sheet_bad_data,  // its bands can't be decoded, and no paper was used
    sheet_cut_off,   // the same was found under way: the sheet came out with a white end
};

constexpr bool sheet_has_bad_data(sheet_outcome outcome)
{
    return outcome == sheet_bad_data || outcome == sheet_cut_off;
}
