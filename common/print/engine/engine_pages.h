// engine_pages.h: the pages that the engine holds, and the engine's side of the exchange in
// engine_messages.h. For the control thread only.
//
// A page waits, then its sheet is in the paper path, then it goes back to the print manager. Pages
// that a stall sends back unprinted queue behind those in the path, so that all keep their order.
#pragma once

#include "common/print/manager/engine_messages.h"

struct engine_page {
    PAGE_DATA *data = nullptr;
    sheet_outcome outcome = sheet_delivered;  // if nothing more goes wrong
    std::uint32_t black_dots = 0;  // those that the video block has counted, for the toner level
};

void engine_tell_manager(const MESSAGE &message);

// --- from the print manager

void engine_pages_ask(PAGE_DATA *page);
void engine_pages_add(PAGE_DATA *page);
// Sheets in the path are finished; all other pages go back.
void engine_pages_stall();
void engine_pages_end_stall();

// --- from the engine's control

// The page of the open MSG_PAGEPRESTART, or null.
const PAGE_DATA *engine_pages_asked();
void engine_pages_accept();

// The next to be picked, and the one that was picked last. Null when there is none.
engine_page *engine_pages_first_waiting();
engine_page *engine_pages_last_in_path();

void engine_pages_note_pick();
// The oldest sheet in the path has left the printer.
void engine_pages_note_delivery();
// The sheets in the path won't be delivered. Stalls if there are any.
void engine_pages_give_up_path();
