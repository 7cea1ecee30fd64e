// power_manager_fixture.h: a board whose power manager runs, with the console. Tests add drivers
// of their own, which note what they are asked.
#pragma once

#include <string>
#include <vector>

#include "common/base/debug/console.h"
#include "common/base/startup/stages.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/timer/timer.h"
#include "common/devices/uart/uart.h"
#include "common/system/platform/platform.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"
#include "kits/board/cpu.h"
#include "oem/brivan/mfp_tesmar/init/tick_power.h"
#include "testing/board_fixture.h"
#include "testing/settings_store.h"

inline void start_power_manager()
{
    pwr_mgr_init_objects();
    interrupt_pwr_init();
    uart_init();
    dbg_init();
    dbg_uart_output_enable();
    timer_init();
    sys_init_create_flags();
    asic_pwr_init();
    start_settings_store();
    plat_vars_init();
    tick_pwr_init();
    pwr_mgr_start();
    SysInitDone(0);
    dbg_serial_in_resume();
}

// What the drivers of the test were asked: "3 down 2" says that the one in group 3 was to go down
// to level 2, a pwr_mgr_level_t.
inline std::vector<std::string> power_calls;

class power_manager_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_power_manager();
    }

    // The panel has come up: from now on the printer may sleep.
    void finish_start()
    {
        SysInitSetStage4();
        board.run_for(1s);  // settings are being stored, which keeps the core on
        power_calls.clear();
    }

    // Registers a driver that notes what it is asked. It takes this level to save power.
    template <unsigned group>
    void add_driver(pwr_mgr_level_t mode)
    {
        static std::string name = "test" + std::to_string(group);
        static int id;
        id = pwr_mgr_register_driver(
            name.c_str(),
            [](std::uint8_t level, std::uint8_t command) {
                static constexpr const char *words[] = {" up ", " down ", " up for i/o "};
                power_calls.push_back(std::to_string(group) + words[command] +
                                      std::to_string(level) + (cpu_irq_masked() ? " masked" : ""));
                if (level == pwr_mgr_on_e)
                    pwr_mgr_powered_up(id);
                else
                    pwr_mgr_powered_down(id);
                return pwr_mgr_accepted;
            },
            group);
        pwr_mgr_set_driver_mode(name.c_str(), mode);
    }
};
