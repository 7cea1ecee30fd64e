// ui_sys.h: the system interface, through which the panel reaches the rest of the printer.
//
//     ui_sys_jobs.h      which job the panel shows
//     ui_sys_print.h     printing: its status, and the user's answers
//     ui_sys_copy.h      copies: starting them, their settings and their page counts
//     ui_sys_scan.h      scans: their status, and the user's answers
//     ui_sys_platform.h  the machine's settings, and power
//     ui_sys_network.h   the settings and addresses of the network interfaces
//     ui_sys_wireless.h  Wi-Fi
//
// It follows the services, and posts what they do to the status poster (common/panel/status).
#pragma once

#include <cstdint>

// Starts the thread "ui_sys level-1 init", which attaches to all services.
void ui_sys_init();

struct ui_sys_data_block_t;
// Tells the panel of an event, which doesn't become the module's status. Takes over the parameters,
// which may be null. Listeners that are added later don't hear of it.
void ui_sys_notify_ui_of_event(const char *module, const char *event,
                               ui_sys_data_block_t *data = nullptr);

// A flag for the panel: whether the engine has been warm since the start. Nothing sets it.
void ui_sys_warmup_flag_set(bool warm);
bool ui_sys_warmup_flag_get();

// --- commands

// Ends all services, and returns 5 s later.
void ui_sys_shutdown();
// All settings but those that identify the machine go back to their defaults. The two do the same:
// no owner of settings tells NVRAM_RESET_4 from NVRAM_RESET_5.
void ui_sys_reset_settings_4();
void ui_sys_reset_settings_5();
// Requests ipage_no_page: a job without a page, of which nothing is printed.
void ui_sys_request_report_page();
