// Settings that change while the printer sleeps.
#include <algorithm>

#include "common/settings/nvram/nvram_fixture.h"
#include "common/system/power/power_manager_fixture.h"

namespace {

// Looks through the raw cells, so the test doesn't depend on where the store puts a block.
bool holds(std::span<const std::byte> memory, std::string_view text)
{
    return !std::ranges::search(memory, std::as_bytes(std::span{text})).empty();
}

}  // namespace

class SleepingPrinter : public power_manager_test {};

TEST_F(SleepingPrinter, stores_changed_settings)
{
    finish_start();
    owner flash{.content = "old one"}, eeprom{.content = "old one"};
    add(flash, "FLSH", 1, 7);
    add(eeprom, "EEPR", 1, 7, nvram_register_eeprom_var);
    // Writes the old texts before the sleep, so that a new one found later was stored during it.
    nvram_shutdown();
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    board.run_for(5s);
    ASSERT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);

    // The flash goes first, so the check of the power state can't see effects of the EEPROM's
    // write.
    nvram_set_var(flash.handle, "new one");
    nvram_shutdown();
    EXPECT_TRUE(holds(board.flash_cells().get(), "new one"));
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e) << "the flash needs no other device";

    nvram_set_var(eeprom.handle, "new one");
    nvram_shutdown();
    EXPECT_TRUE(holds(board.eeprom_cells().get(), "new one"));
}
