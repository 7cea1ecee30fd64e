// copyapp.h: the copier, for those who start and steer copies: the panel, the console, a host.
//
//     copyapp.cpp        the thread, the requests, and what observers learn
//     copy_job.cpp       one copy, from the scanner's messages to the print job's
//     copy_setup.cpp     what a user's choices mean for the scan and for the sheets
//     copy_area.cpp      which part of the glass or of the feeder's sheet is scanned
//     copy_bands.cpp     cuts the scanner's rows into the bands that are printed
//     copy_continuous.cpp  copies again and again
//
// Any thread may call. A copy begins with the job settings (common/copy/settings) and with the
// kind, layout and ID-card mode that were chosen last. It keeps them; the next copy begins without
// any such choice.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"
#include "common/pages/job/copied_page.h"
#include "common/pages/job/copier_state.h"

struct copy_choice;

// --- starting. All return false, and no event follows, when the scanner is out of service or
// another job has it, while the last copy waits or is scanned, or when memory is short. While the
// printer is busy, a copy waits.

// Copies, as a poster when the choices ask for one.
bool copyapp_start_job();
// Only for choices that ask for a poster.
bool copyapp_start_poster_job();
// Copies an ID card, and straightens it when the settings say so. In most countries printers don't
// do that: there, this switches the setting off.
bool copyapp_id_copy_start_job();
// Copies an ID card, and straightens it in any case.
bool copyapp_start_id_job();

// --- choices for the next copy

void copyapp_set_copy_kind(copy_kind_t kind);
// The panel's layouts beside those of copy_layout_t. As the panel's choice, copy_layout_4in1 fills
// the sheet column by column, and copy_layout_4in1_across_first row by row.
enum copy_panel_layout : std::uint8_t {
    copy_layout_4in1_across_first = 3,
    copy_layout_poster_2x2 = 7,
    copy_layout_poster_3x3 = 8,
    copy_layout_poster_4x4 = 9,
};
void copyapp_set_layout_resize(std::uint8_t layout);  // copy_layout_t or copy_panel_layout
void copyapp_set_id_copy_mode(std::uint8_t mode);     // copy_id_mode_t

// --- answers to copyapp_needs_user

enum copy_answer : std::uint32_t {
    copy_answer_next = 0,    // the next document, or the other side, is in its place
    copy_answer_finish = 1,  // there is none: print what there is
    copy_answer_cancel = 2,  // at any time until all documents are scanned
};
void copyapp_copy_input(std::uint32_t answer);  // copy_answer
// The same, by the name that ID copies use.
inline void copyapp_id_copy_input(std::uint32_t answer)
{
    copyapp_copy_input(answer);
}

// --- following a copy

enum copyapp_event : std::uint8_t {
    copyapp_idle = 1,       // the copier is ready: once, after power-on
    copyapp_requested = 2,  // a job was asked for
    copyapp_page = 3,       // an original begins
    copyapp_copying = 4,    // also after a pause
    copyapp_ended = 5,      // all is scanned, or the copy was given up
    copyapp_canceling = 6,
    copyapp_memory_low = 7,    // the copy waits for memory, or is given up
    copyapp_needs_user = 8,    // turn the documents over, or place the next one
    copyapp_from_feeder = 10,  // follows copyapp_copying when the originals lie in the feeder
};

constexpr std::uint32_t COPYAPP_OBSERVER_ID = 0x636F7079;  // "copy"

struct copyapp_observer_data_t : Subject_t {
    copyapp_event event{};
    std::uint32_t value = 0;  // the copy's sheet, from 1; 0 where none is named
};

// Observers are called in the thread that caused the event, mostly the copier's.
void copyapp_observer_attach(Observer_t *observer);

bool copyapp_scanner_online();
// A copy was asked for, and waits for the printer or the scanner.
bool copyapp_is_waiting();

// The choices of the running copy, or else those of the next.
copy_choice copyapp_get_choice();
copy_kind_t copyapp_get_copy_kind();
std::uint8_t copyapp_get_layout_resize();
std::uint8_t copyapp_get_id_copy_mode();

// --- continuous copy

// Makes one copy after another, until it is stopped or the minutes are over; 0: without end.
// Another call begins the time anew.
void copy_continuous_start(std::uint32_t minutes = 0);
void copy_continuous_stop();

// --- the log: lines up to this level are printed. 0: none.

void copyapp_set_debug_level(std::int32_t level);

void copyapp_init();
