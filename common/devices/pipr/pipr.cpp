// pipr.cpp: start-up, ownership and configuration of the pipeline, its interrupt and its thread.
#include "common/devices/pipr/pipr.h"

#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/threads/threads.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/pipr_idma.h"
#include "common/devices/pipr/raster_odma.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/board/bus.h"

struct pipr_handle_t {};  // there is only one, so it needs no content

namespace {

constexpr std::uint32_t reg_config = pipr_base + 0x00;
constexpr std::uint32_t reg_interrupt_status = pipr_base + 0x08;
constexpr unsigned config_reset_bit = 0;
// Bits of the interrupt status: one for each input channel, and then that of the output.
constexpr std::uint32_t status_output = 1u << NUM_PIPR_IDMA_CHANNELS;

constexpr unsigned interrupt = 14;
constexpr unsigned interrupt_slot = 16;
constexpr std::uint32_t queue_depth = 25;
constexpr char power_name[] = "pipr";

struct {
    tx_mutex lock;  // held from open to close
    pipr_handle_t handle;
    const pipr_pipe_cfg_t *last_cfg = nullptr;

    tx_queue queue;
    pipr_event_t events[queue_depth];
    tx_thread thread;

    int power_driver = 0;
    std::uint8_t power_level = pwr_mgr_on_e;
} pipr;

pipr_handle_t *current_pipr_handle = nullptr;

void write_config(const pipr_mip_cfg_t &cfg, bool error_diffusion)
{
    register_write(reg_config, {{1, 1, cfg.bit1},
                                pipr_mip_input_field(cfg.mip_input),
                                {8, 8, cfg.bits8_15},
                                pipr_kind_field(cfg.kind),
                                pipr_diffusion_field(error_diffusion)});
}

void pipr_init_blocks()
{
    pipr_idma_init();
    text_pad_init();
    mip_init();
    yipi_init();
    raster_odma_init();
    ued_init();
    edger_init();
    th_halftone_init();
    accum_init();
}

void pipr_isr(std::uint32_t)
{
    std::uint32_t status = bus_read32(reg_interrupt_status);
    for (std::uint32_t chan = 0; chan < NUM_PIPR_IDMA_CHANNELS; ++chan) {
        if (status & 1u << chan)
            pipr_idma_isr(chan);
    }
    if (status & status_output)
        raster_odma_isr();
}

// Without a log line, the console's goes to the log, too.
void report_output_error(const char *console_line, const char *log_line = nullptr)
{
    PIPR_MEMLOG("%s", log_line ? log_line : console_line);
    dbg_printf("%s", console_line);
}

void serve_event(const pipr_event_t &event)
{
    static constexpr char name[] = "pipr_thread_func";
    switch (event.type) {
    case pipr_event_input_not_owned:
        PIPR_MEMLOG("%s IDMA chan %d ownership ERROR! desc 0x%x\n", name, event.chan,
                    event.descriptor);
        return pipr_idma_handle_ownership_error(event.chan);
    case pipr_event_input_done:
        PIPR_MEMLOG("%s IDMA UDMA chan %d descriptor complete 0x%x\n", name, event.chan,
                    event.descriptor);
        return pipr_idma_desc_complete(event.chan);
    case pipr_event_output_done:
        PIPR_MEMLOG("%s descriptor complete 0x%x\n", name, event.descriptor);
        return raster_odma_desc_complete();
    case pipr_event_output_not_owned:
        PIPR_MEMLOG("*** PIPR ODMA ownership ERROR!  desc 0x%x\n", event.descriptor);
        return raster_odma_handle_ownership_error();
    case pipr_event_image_alignment_error:
        return report_output_error("*** PIPR ODMA EOI ALIGNMENT ERROR!!!!\n",
                                   "*** PIPR ODMA END OF IMAGE ALIGNMENT ERROR!!!!\n");
    case pipr_event_line_alignment_error:
        return report_output_error("*** PIPR ODMA END OF LINE ALIGNMENT ERROR!!!!\n");
    case pipr_event_end_of_image_error:
        return report_output_error("*** PIPR ODMA END OF IMAGE ERROR!!!!\n");
    case pipr_event_generic_error:
        return report_output_error("*** PIPR ODMA GENERIC ERROR!!!!\n");
    case pipr_event_reset_complete:
        return raster_odma_soft_reset_complete(0);
    case pipr_event_end_of_image:
        return;
    }
    DBG_ASSERT_VALUE(0, event.type);
}

void pipr_thread_func(std::uintptr_t)
{
    for (pipr_event_t event; tx_queue_receive(pipr.queue, &event, TX_WAIT_FOREVER) == TX_SUCCESS;)
        serve_event(event);
}

int pipr_pwr_callback(std::uint8_t level, std::uint8_t)
{
    if (level > pwr_mgr_off_e)
        return pwr_mgr_accepted;
    if (level == pwr_mgr_off_e)
        irq_disable(interrupt);
    else if (level == pwr_mgr_on_e && pipr.power_level == pwr_mgr_off_e)
        pipr_init_blocks();
    pipr.power_level = level;
    pwr_mgr_followed(pipr.power_driver, level);
    return pwr_mgr_accepted;
}

void pipr_pwr_init()
{
    PIPR_TRACE("%s()\r\n", __func__);
    pipr.power_driver = pwr_mgr_register_driver(power_name, pipr_pwr_callback, pwr_group_images);
    pwr_mgr_set_driver_mode(power_name, pwr_mgr_off_e);
}

}  // namespace

int pipr_open(pipr_handle_t **handle)
{
    if (pipr.lock.owner == tx_thread_identify())
        return -1;
    tx_status status = tx_mutex_get(pipr.lock, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    *handle = current_pipr_handle = &pipr.handle;
    irq_enable(interrupt);
    pipr_reset();
    return 0;
}

int pipr_close(pipr_handle_t *handle)
{
    if (!handle)
        return -1;
    DBG_ASSERT(current_pipr_handle);
    irq_disable(interrupt);
    // Undoes what the user has changed in single stages.
    if (pipr.last_cfg)
        pipr_pipe_set_config(handle, pipr.last_cfg);
    current_pipr_handle = nullptr;
    PIPR_MEMLOG("%s release mutex\n", __func__);
    tx_status status = tx_mutex_put(pipr.lock);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    return 0;
}

int pipr_pipe_set_config(pipr_handle_t *handle, const pipr_pipe_cfg_t *cfg)
{
    DBG_ASSERT(handle && handle == current_pipr_handle);
    DBG_ASSERT(cfg->cfg_mode < std::size(pipr_pipe_cfg_array));
    DBG_ASSERT_TEXT("cfg->cfg_mode == pipr_pipe_cfg_array[cfg->cfg_mode]->cfg_mode",
                    cfg->cfg_mode == pipr_pipe_cfg_array[cfg->cfg_mode].cfg_mode);
    pipr.last_cfg = cfg;

    for (const pipr_idma_cfg_t *idma : cfg->idma)
        pipr_idma_set_config(idma);
    contone_pad_set_config(cfg->contone_pad);
    text_pad_set_config(cfg->text_pad);
    raster_odma_set_cfg(cfg->odma);
    pipr_set_config(cfg->top);
    fhs_set_config(cfg->fhs);
    edger_set_config(cfg->edger);
    yipi_set_config(cfg->yipi);
    accum_set_config(cfg->accum);
    if (!pipr_uses_threshold(cfg->top->kind)) {
        ued_set_config(cfg->ued);
    } else if (cfg->threshold) {
        int ret_val = th_halftone_set_config(cfg->threshold, false);
        DBG_ASSERT_TEXT("OK == ret_val", ret_val == 0);
    }
    return 0;
}

int pipr_mip_pipe_set_config(const pipr_mip_pipe_cfg_t *cfg, mip_handle_t *mip)
{
    pipr_idma_set_config(cfg->idma);
    pipr_set_mip_config(cfg->top);
    raster_odma_set_cfg(cfg->odma);
    text_pad_set_config(cfg->text_pad);
    mip_set_config(mip, cfg->mip, cfg->top->kind);
    edger_set_config(cfg->edger);
    yipi_set_config(cfg->yipi);
    return 0;
}

// The error diffusion's registers are kept for the threshold halftones, which don't use it, and not
// for pipr_kind_diffusion. That is intended, but the reason isn't known. The errors that a diffused
// plane carries from strip to strip are left to the pipeline itself.
void pipr_restore_state(std::uint8_t slot, std::uint8_t mip_slot, pipr_pipe_kind kind,
                        mip_handle_t *mip)
{
    if (pipr_uses_threshold(kind)) {
        edger_restore_state(slot, kind);
        th_halftone_restore_state(slot);
        ued_restore_state(slot);
    }
    if (kind != pipr_kind_wide_threshold)
        mip_restore_state(mip, mip_slot);
    yipi_restore_state(slot);
    accum_restore_state(slot);  // restores nothing: it only checks the slot
}

void pipr_save_state(std::uint8_t slot, std::uint8_t mip_slot, pipr_pipe_kind kind,
                     mip_handle_t *mip)
{
    if (pipr_uses_threshold(kind)) {
        edger_save_state(slot, kind);
        th_halftone_save_state(slot);
        ued_save_state(slot);
    }
    if (kind != pipr_kind_wide_threshold)
        mip_save_state(mip, mip_slot);
    yipi_save_state(slot);
    accum_save_state(mip_slot);  // its totals are kept by colour
}

int pipr_set_config(const pipr_cfg_t *cfg)
{
    write_config(*cfg, cfg->error_diffusion);
    return 0;
}

int pipr_set_mip_config(const pipr_mip_cfg_t *cfg)
{
    write_config(*cfg, false);
    return 0;
}

void pipr_reset()
{
    register_set_bit(reg_config, config_reset_bit, true);
    register_set_bit(reg_config, config_reset_bit, false);
}

int pipr_post_event(const pipr_event_t *event)
{
    tx_status status = tx_queue_send(pipr.queue, event, TX_NO_WAIT);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    return 0;
}

void pipr_init()
{
    irq_attach_handler(interrupt, interrupt_slot, pipr_isr, 0);
    pipr_init_blocks();
    pipr_pwr_init();
    tx_mutex_create(pipr.lock, "pipr open close mutex", true);
    tx_queue_create(pipr.queue, "PIPR QUEUE", sizeof(pipr_event_t) / sizeof(std::uint32_t),
                    pipr.events, sizeof pipr.events);
    threads_start(pipr.thread, "pipr_thread", pipr_thread_func,
                  {.stack_size = 4096, .priority = 5});
    pipr_cmd_init();
}
