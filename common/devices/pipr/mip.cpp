// mip.cpp: handles, and the sharing of the block between them.
#include "common/devices/pipr/mip.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/pipr/mip_driver.h"
#include "kits/kernel/kernel.h"

// Shares one MIP block between handles, each of which keeps a configuration and the block's state
// between its strips. mip_restore_state() takes the lock and mip_save_state() releases it, so the
// same thread has to call both, in pairs. A handle's first strip starts from its configuration,
// later ones from the saved state. mip_init() has to come before all this, and mip_set_config()
// before the first restore.
struct mip_handle_t {
    const mip_cfg_t *cfg = nullptr;
    mip_save_restore_data saved{};
};

namespace {

constexpr std::uint32_t toner_of_full_dot = 15;
constexpr std::uint16_t start_up_toner = 0xFA50;  // until the first strip loads its slot's values
constexpr std::uint8_t scaling_window_rows = 3;
constexpr std::uint16_t scaling_tail_rows = 2;

tx_mutex lock;

void mip_save_restore_init(mip_save_restore_data &data, pipr_pipe_kind kind)
{
    data.is_first_strip = true;
    data.toner = 0;
    // Behind the other stages, the MIP uses half of its line buffer.
    data.entry_count = kind == pipr_kind_mip ? mip_line_entries : mip_line_entries / 2;
}

void mip_initialize_pixel_accumulator(mip_save_restore_data &data)
{
    PIPR_MEMLOG("%s !!!!\n", __func__);
    data.toner = 0;
}

}  // namespace

int mip_open(mip_handle_t **handle)
{
    if (*handle)
        return -1;
    *handle = new (mem_system) mip_handle_t;
    return *handle ? 0 : -1;
}

void mip_close(mip_handle_t **handle)
{
    mem_delete(std::exchange(*handle, nullptr));
}

int mip_select_tecm_config(mip_handle_t *, mip_cfg_t *cfg, std::uint16_t media_code)
{
    if (cfg->tecm)
        cfg->tecm = mip_select_config(cfg->tecm_table, mip_media_class(media_code));
    return 0;
}

int mip_set_config(mip_handle_t *handle, mip_cfg_t *cfg, pipr_pipe_kind kind)
{
    DBG_ASSERT(handle);
    // Later calls only exchange the pointer. Initializing the saved state again would lose the
    // toner and the rows of the strips so far.
    const bool was_configured = handle->cfg != nullptr;
    handle->cfg = cfg;
    if (was_configured)
        return 0;
    mip_save_restore_init(handle->saved, kind);
    if (cfg->tecm)
        mip_apply_tecm(*cfg);
    mip_apply_config(*cfg);
    return 0;
}

std::uint16_t mip_get_line_delay(const mip_handle_t *handle, bool is_last_strip)
{
    if (!handle || !handle->cfg)
        return 0;
    std::uint8_t rows = handle->cfg->window_size_b;
    // With a window of 3 rows the last strip gives 3 + 2 = 5; other windows give their own size on
    // every strip.
    return is_last_strip && rows == scaling_window_rows ? rows + scaling_tail_rows : rows;
}

std::uint32_t mip_get_pixel_count(const mip_handle_t *handle)
{
    // The division drops the rest: 44 fifteenths count as 2 full dots.
    return handle->saved.toner / toner_of_full_dot;
}

void mip_restore_state(mip_handle_t *handle, std::uint8_t slot)
{
    if (!handle)
        return;
    DBG_ASSERT(handle->cfg);
    tx_mutex_get(lock, TX_WAIT_FOREVER);
    if (handle->saved.is_first_strip) {
        handle->saved.is_first_strip = false;
        mip_initialize_pixel_accumulator(handle->saved);
        mip_pulse_bypass();
        mip_apply_config(*handle->cfg);
    } else {
        // Another handle may have used the block since.
        mip_set_config_registers(*handle->cfg);
        mip_restore_register_state(handle->saved);
        if (handle->cfg->tie_lut)
            mip_load_lut(handle->cfg->tie_lut);
    }
    mip_toner_restore_slot(slot);
}

void mip_save_state(mip_handle_t *handle, std::uint8_t)
{
    if (!handle)
        return;
    // Has to come before the bypass pulse and the unlocking, while the block still holds this
    // handle's strip.
    mip_save_register_state(handle->saved);
    mip_pulse_bypass();
    tx_mutex_put(lock);
}

void mip_init()
{
    // The name tells whether the mutex exists already, so a second mip_init() doesn't create it
    // again.
    if (!lock.name)
        tx_mutex_create(lock, "mip safe to interrupt mutex", true);
    mip_cfg_init();
    mip_settings_init();
    // Goes through slot 0, whose table the loop then replaces by the board's values.
    mip_toner_fill_slot(start_up_toner, 0);
    for (std::uint8_t slot = 0; slot < pipr_slots; ++slot)
        mip_toner_init_slot(slot);
}
