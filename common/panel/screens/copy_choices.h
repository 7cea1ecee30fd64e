// copy_choices.h: what the user has chosen for the next copies, and how the copies are started.
//
// The settings are also stored, and come back with each home screen. The layout, collating and
// manual duplex are for the next copies only; the arrangement of ID cards stays until the printer
// is switched off. Only for the thread of the screens.
#pragma once

#include <cstdint>

#include "common/copy/settings/copy_conf.h"
#include "common/panel/screens/ui_state.h"

struct copy_choices_t {
    copy_kind_t kind = copy_kind_normal;
    CopyConf conf;
    std::uint32_t copies = 1;
    // Several images on a sheet or one on several: copy_resize_2up to copy_resize_clone_4x4, or a
    // copy_poster_t; 0: neither.
    std::uint8_t layout = 0;
    std::uint8_t id_mode = 0;  // copy_id_mode_t
};
extern copy_choices_t copy_choices;

constexpr std::uint32_t most_copies = 99;

// One copy with the stored settings.
void copy_choices_reset(copy_kind_t kind);

// The next two store zoom and paper together. `resize` is a copy_resize_t; the percentage is 100
// but for copy_resize_custom.
void copy_choose_zoom(std::uint8_t resize, std::uint32_t percentage, std::uint32_t paper_size);
// Returns whether it could be stored.
bool copy_choose_paper(std::uint32_t paper_size);
// These switch off, or set back, what doesn't go with the new choice.
void copy_choose_layout(std::uint8_t layout);
void copy_choose_collate(bool on);
void copy_choose_manual_duplex(bool on);

// What the zoom amounts to, in percent.
unsigned copy_zoom_percentage();

// Starts the copies, unless a job runs or the engine warms up. Asks for paper in the feeder
// instead, when they need it and there is none.
void CP_start();
