// screen.h: what all screens of the panel do alike.
//
//     panel_screen screen{state, screen_is_home};
//     while (screen.next()) {
//         if (screen.key == KEY_OK)
//             screen.leave(UI_STATE_STAY);
//         if (screen.draws())
//             lcd_show_lines("Hello", "");
//     }
//     return screen.result();
//
// next() waits for an event. It ends the screen for power saving, and for a job that has a screen
// of its own. While an error is on the display, it handles the keys itself. Homes and menus also
// leave by the keys that lead to other homes.
//
// All screens run in the thread "ui_app_task".
#pragma once

#include <cstdint>

#include "common/panel/link/panel_keys.h"
#include "common/panel/screens/homes.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/texts/panel_texts.h"

// Between two looks at keys, events and status.
constexpr std::uint32_t panel_pass_ticks = 5;

enum panel_screen_kind : std::uint8_t {
    screen_is_home,
    screen_is_menu,      // ends a minute after the last key
    screen_is_question,  // takes no keys but its own
    screen_is_notice,    // stays until a key is pressed
    screen_of_job,       // follows the status and handles the keys itself, also in an error
};

class panel_screen {
public:
    // `state` is the one that the screen was entered with.
    panel_screen(uiapp_state_t state, panel_screen_kind kind);
    ~panel_screen();
    panel_screen(const panel_screen &) = delete;
    panel_screen &operator=(const panel_screen &) = delete;

    // Returns false when the screen is over.
    bool next();
    void leave(uiapp_state_t next);
    uiapp_state_t result() const { return result_; }

    // Whether the display is free for the screen's own lines.
    bool draws() const;
    bool shows_error() const { return shows_error_; }
    const panel_home &home() const { return home_; }

    // What the present pass has found.
    panel_key key = KEY_NONE;
    std::uint32_t events = 0;
    ui_status_rec status;

private:
    friend bool panel_heeds(panel_key key);
    friend bool panel_keeps_notice();
    friend bool panel_shows_work();

    void follow_status();
    void handle_error_key();
    void handle_common_key();

    panel_screen *const outer_;  // such as the home beneath a menu
    const panel_home &home_;
    uiapp_state_t state_;
    panel_screen_kind kind_;
    bool has_passed_ = false;
    bool shows_error_ = false;
    bool is_over_ = false;
    uiapp_state_t result_ = UI_STATE_BACK;
};

// --- for the simulated person at the panel, who has to know what the display means before he
// presses a key. These take no lock, so a device's event may call them.

// Whether the key would have an effect now. Otherwise a notice would take it, the printer sleeps,
// or the screen has no use for it.
bool panel_heeds(panel_key key);
// Whether a notice such as "Job cancel!" stays until a key is pressed.
bool panel_keeps_notice();
// Whether a job is at work that waits for nobody.
bool panel_shows_work();

// --- where a status leads

// The state of the screen that belongs to the running job: for a print or a scan, the one that
// leads back to the home of `state`. UI_STATE_WARMUP while the engine warms up, one of the states
// that cancel, or UI_STATE_STAY when no other screen is wanted.
uiapp_state_t jobsts_new(uiapp_state_t state, const ui_status_rec &status);
bool panel_is_job_screen(uiapp_state_t state);

// --- what keys mean on many screens

// What keys do in an error, and on a job's screen: START goes on after the error, OK answers a
// question or ends a message, STOP cancels a print job, and the Wi-Fi key works as always.
void key_err_measure(panel_key key, const ui_status_rec &status);
// Saves power, when nothing is to do.
void pwrsave_key_process(const ui_status_rec &status);

// --- texts

// Draws them, and returns.
void panel_show(panel_text top);
void panel_show(panel_text top, panel_text bottom);
// Shows a notice, and returns after three seconds, or when a key is pressed or the status changes.
void panel_inform(panel_text top);
void panel_inform(panel_text top, panel_text bottom);
