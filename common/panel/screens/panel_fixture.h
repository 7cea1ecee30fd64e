// panel_fixture.h: a printer whose panel shows the copy home.
#pragma once

#include <string>

#include "common/panel/link/panel_keys.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/ui_state.h"
#include "common/scan/support/scan_config.h"
#include "machine/operator/operator.h"
#include "testing/printer_fixture.h"

class panel_test : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_until([] { return ui_idle_reached_get(); }));
        board.run_for(1s);
        machine::firmware_signs &signs = board.person().signs;
        signs.heeds_key = [](std::uint8_t code) {
            return panel_heeds(static_cast<panel_key>(code));
        };
        signs.keeps_notice = panel_keeps_notice;
        signs.shows_work = panel_shows_work;
    }

    // Waits until the scanner is ready. From then on it makes pages up, and moves nothing.
    void make_up_scans()
    {
        ASSERT_TRUE(wait_for_scanner());
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    // Both lines, without the lamps.
    std::string look()
    {
        board.run_for(300ms);
        std::string shown = order("panel");
        return shown.substr(0, shown.find("\nlamps"));
    }

    std::string press(const std::string &keys)
    {
        order("press " + keys);
        return look();
    }
};

// The same, but the screens neither draw nor take keys: panel_key_get_modal() gets them.
class still_panel_test : public panel_test {
protected:
    void SetUp() override
    {
        panel_test::SetUp();
        panel_keys_reserve(true);
    }
};
