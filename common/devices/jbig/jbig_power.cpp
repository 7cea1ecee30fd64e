// jbig_power.cpp: the JBIG blocks lose their set-up with the power.
#include "common/base/debug/assert.h"
#include "common/devices/jbig/jbig_driver.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr char driver_name[] = "jbig";

int driver = 0;
// Starts as on, so a first report of "on" doesn't set the blocks up again.
std::uint8_t pwr_level = pwr_mgr_on_e;

int follow_power(std::uint8_t level, std::uint8_t)
{
    // Levels beyond off are accepted but not recorded, so pwr_level holds the last one followed.
    if (level > pwr_mgr_off_e)
        return pwr_mgr_accepted;
    if (level != pwr_mgr_on_e) {
        DBG_ASSERT(pwr_level == pwr_mgr_on_e);
    } else if (pwr_level == pwr_mgr_off_e) {
        // Reached only on the way from off to on; a return from a level between leaves the
        // registers alone.
        for (unsigned block = 0; block < NUM_JBIG_BLOCKS; ++block)
            jbig_block_init(*jbig_handle_of(block).block);
    }
    pwr_level = level;
    pwr_mgr_followed(driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void jbig_pwr_init()
{
    LOG_LINE(jbig_log_id, LOG_DEBUG, "%s()\r\n", __func__);
    driver = pwr_mgr_register_driver(driver_name, follow_power, pwr_group_images);
    pwr_mgr_set_driver_mode(driver_name, pwr_mgr_off_e);
}
