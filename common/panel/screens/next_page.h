// next_page.h: the scanner waits for the next original, for a copy or for a scan of several pages.
// After a minute without an answer it is taken that no other one follows.
#pragma once

#include "common/panel/screens/screen.h"

class next_page_question {
public:
    // `working_mode`: for ui_mode_set(), while nothing is asked.
    explicit next_page_question(ui_mode working_mode);
    ~next_page_question();
    next_page_question(const next_page_question &) = delete;
    next_page_question &operator=(const next_page_question &) = delete;

    // To be called in each pass. `waits`: whether the scanner waits for a page. When the minute is
    // over, the screen's key becomes KEY_OK, by which the user says that no page follows. The
    // minute doesn't begin while the user is `busy` with an error.
    void follow(bool waits, panel_screen &screen, bool busy = false);
    bool waits() const { return waits_; }
    // The user has answered, but the back sides aren't in the feeder yet. Says so; then the next
    // follow() begins a new minute.
    void ask_for_back_sides();

private:
    void run_timeout(bool on);

    ui_mode working_mode_;
    bool waits_ = false;
    bool timeout_runs_ = false;
};
