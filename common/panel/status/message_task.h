// message_task.h: the thread "ui_Errhandle_task" takes each new status, shows errors and prompts on
// the display, and wakes the screens.
#pragma once

#include <cstdint>

// Starts the thread. panel_status_init() and panel_link_init() come first.
void msg_task_start();

// --- what wakes the task

enum ui_status_event : std::uint8_t {
    ui_status_prompt_key = 1,    // a key for the cloud prompt
    ui_status_adf_paper_stands,  // paper has lain in the feeder for 3 s
    ui_status_reevaluate = 16,   // look at the combined status again
    ui_status_registration_begins,
    ui_status_registration_ends,
};
void ui_status_event_set(std::uint8_t event);
// For whoever has drawn over the display: an error or a question there is shown again.
void ui_status_show_again();

// The listener for the status poster.
void ui_status_msg_listener(const char *text);

// --- a message that waits for the user's OK

// Holds off the task, which changes the value below.
void info_confirm_lock();
void info_confirm_unlock();
// Whether none waits.
bool informsgconfirm_get();
void informsgconfirm_set(bool confirmed);

// --- a message that stays for 3 s, or until a key is pressed

bool notify_delay_active();
void notify_delay_key_set();
