// ui_sys_print.h: turns the words of the print status into states of the module "print", and takes
// the user's answers back.
#pragma once

#include <cstdint>

#include "common/pages/media/media.h"
#include "common/pages/status/panel_notices.h"

// The state of a status word; null for one that the panel doesn't show.
const char *ui_sys_print_state_of(std::uint32_t word);

// While this is set, paper-out and feed jams of the job that reported one last aren't shown: it is
// being cancelled. Such an error of another job clears it.
void ui_sys_print_err_ignore_set(bool ignore);
bool ui_sys_print_err_ignore_get();

void ui_sys_print_post_idle();

// --- what the user wants

// Print on after paper-out or a feed jam; the engine tries again.
void panel_user_err_recovery();
// The stack has been turned for the second side.
void panel_user_input();
// Cancels the oldest job that runs, of whatever kind.
void panel_cancel_job();

// --- the defaults for jobs that name no paper

media_size_t ui_sys_print_get_default_media_size();
void ui_sys_print_set_default_media_size(media_size_t size);
media_type_t ui_sys_print_get_default_media_type();
void ui_sys_print_set_default_media_type(media_type_t type);

// --- the tray

// The change that the user hasn't been told of yet: see ui_tray_paper_sts_change_notify().
tray_paper_change ui_tray_paper_sts_get();

void ui_sys_print_init();
