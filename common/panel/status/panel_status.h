// panel_status.h: the status that the panel shows, combined from those of printer, scanner and
// copier.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "common/panel/status/panel_words.h"

enum JOB_TYPES : std::uint8_t;
enum port_id : std::uint8_t;

enum ui_sys_status_type_t : std::uint8_t {
    UNUSED,
    MSG_READY,           // no job is at work
    MSG_JOB,             // one is
    MSG_CONFIRM_PROMPT,  // the user has to answer
    MSG_TRANSITORY,      // a notice that ends after 3 s
    MSG_ALERT,           // an error
    MSG_WARN,            // no status has this type
    MSG_NOTIFY,          // the engine is busy with itself
    MSG_ANNOUNCE,        // no status has this type
    MSG_FATAL,           // an error that needs service
};

constexpr bool panel_is_error(ui_sys_status_type_t type)
{
    return type == MSG_ALERT || type == MSG_FATAL;
}

struct ui_status_rec {
    struct parameter {
        std::uint16_t type;   // word_int or word_str
        std::uint16_t value;  // a word, or a number
        bool operator==(const parameter &) const = default;
    };

    ui_sys_status_type_t msgT = UNUSED;
    // The module and its state; word_none until a status has come.
    panel_word M = word_none;
    panel_word sts = word_none;
    std::uint16_t count = 0;  // of the parameters
    std::array<parameter, 8> params = {};

    bool operator==(const ui_status_rec &) const = default;
};

// --- the records. Any thread may ask.

ui_status_rec sts_msg();  // the combined one, which the screens show
ui_status_rec print_status_get();
ui_status_rec scan_status_get();
// The one that came last, of whatever module.
ui_status_rec panel_last_status_get();
// The state in the combined one, and whether that is paper-out or a feed jam.
panel_word combined_sts_get();
bool comb_sts_paper_out();

// --- an error of the printer that the user has passed over, in order to scan or to read a menu.
// Until it changes, the display is free for screens, and for errors of the scanner.

void ignore_err_set();
void ignore_err_clear();
bool ignore_err_get();
// Whether it is an error, and on the display.
bool panel_shows_error(const ui_status_rec &status);

// Whether the panel shows a module's status: not that of settings and networks.
bool panel_shows_module(panel_word module);

// --- filing

// Files a status of the panel's own. The pair must be in the status table.
void status_post(std::string_view module, std::string_view state);
// Files a status text, as the status poster sends them.
void status_text_apply(std::string_view text);
// Replaces the scanner's status when it is ready again, but its last message still waits for the
// user's OK. Any error would do: the screens don't draw over one.
constexpr panel_word status_until_ok = word_communication_err_21;
// Changes the scanner's record and the combined one. `state` is status_until_ok or word_idle; any
// other does nothing. With word_idle a message stays in the combined one, unless it is that of an
// empty feeder.
void combsts_set(panel_word state);

// Paper that somebody put into the document feeder, or took away.
enum adf_paper_change : std::uint8_t { adf_paper_none, adf_paper_put_in, adf_paper_taken_out };
adf_paper_change adf_paper_event_get();
void adf_paper_event_clear();

void panel_status_init();

// --- the job that the panel shows

bool panel_has_job();
// ejob_NULL when none runs.
JOB_TYPES ui_app_status_jobtype_get();
// The connection manager's port from which it came, or port_none.
port_id ui_app_status_ioport_get();
// Also notes the port: the connection manager's present one, or port_wifi for a scan by network.
void ui_app_status_jobtype_set(JOB_TYPES type);

bool panel_is_print_job(JOB_TYPES type);
bool panel_is_copy_job(JOB_TYPES type);
bool panel_is_scan_job(JOB_TYPES type);
// Whether the job goes over Wi-Fi, which the Wi-Fi key must not cut off then.
bool panel_is_wifi_job();
