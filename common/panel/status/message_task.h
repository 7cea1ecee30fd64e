// message_task.h: the thread "ui_Errhandle_task" takes each new status, shows errors and prompts on
// the display, and wakes the screens.
#pragma once

#include <cstdint>

// Starts the thread. panel_status_init() and panel_link_init() come first.
void msg_task_start();

// --- what wakes the task

// Numbers of bits.
enum ui_status_event : std::uint8_t {
    ui_status_text_arrived,      // from the status poster
    ui_status_prompt_key,        // a key for the cloud prompt
    ui_status_adf_paper_stands,  // paper has lain in the feeder for 3 s
    ui_status_reevaluate = 16,   // look at the combined status again
    ui_status_registration_begins,
    ui_status_registration_ends,
};
void ui_status_event_set(ui_status_event event);
// Shows an error or a question again, for whoever has drawn over it.
void ui_status_show_again();

// Gets each status text of the status poster (sys_status.h), and wakes the task for it.
void ui_status_msg_listener(const char *text);

// --- a message that waits for the user's OK

// The lock of the value below, which the task changes, too.
void info_confirm_lock();
void info_confirm_unlock();
// True when no message waits.
bool informsgconfirm_get();
void informsgconfirm_set(bool confirmed);

// --- a message that stays for 3 s, or until a key is pressed

bool notify_delay_active();
// A key was pressed.
void notify_delay_key_set();
