// pipp.cpp: start-up and configuration of the pipeline, its interrupt and its thread.
#include "common/devices/pipp/pipp.h"

#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/threads/threads.h"
#include "common/devices/config/color_reg_enhance_config.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/pipp/stages.h"
#include "common/devices/registers/registers.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr std::uint32_t reg_config = pipp_base + 0x00;
constexpr std::uint32_t reg_interrupt_status = pipp_base + 0x08;

constexpr unsigned interrupt = 15;
constexpr unsigned interrupt_slot = 16;
constexpr std::uint32_t queue_depth = 100;
constexpr char power_name[] = "pipp";

struct {
    tx_queue queue;
    pipp_msg_t messages[queue_depth];
    tx_thread thread;

    int power_driver = 0;
    std::uint8_t power_level = pwr_mgr_on_e;
} pipp;

// --- configurations

constexpr contone_pogo_cfg_t pad_mode_1{.pad_mode = 1, .pad_b3 = true};
constexpr contone_pogo_cfg_t pad_mode_2{.pad_mode = 2, .pad_b3 = true};
constexpr depogo_cfg_t four_planes{.depogo_mode = depogo_four_planes};
constexpr depogo_cfg_t black_plane{.mono_channel = 3, .depogo_mode = depogo_mono};
constexpr depogo_cfg_t packed{.depogo_mode = depogo_packed};
constexpr color_replace_cfg_t color_replace{.cr_b9 = true, .cr_b0 = true};
constexpr text_merge_cfg_t text_merge{.tm_select = 1, .tm_b0 = true};
constexpr sc_csc_cfg_t convert{
    .interpolation = sc_csc_tetrahedral, .wme = true, .white_limits = {253, 253, 253}};
constexpr sc_csc_cfg_t bypass{.bypass = true,
                              .interpolation = sc_csc_tetrahedral,
                              .wme = true,
                              .white_limits = {255, 255, 255}};
constexpr color_reg_enhance_cfg_t no_trapping{
    .cre_b31 = 1, .ctl_b3 = 1, .ctl_b2 = 1, .ctl_b1 = 1, .ctl_b0 = 1};
constexpr const color_reg_enhance_cfg_t &trapping = color_reg_enhance_trapping;
constexpr pipp_idma_cfg_t plain_input{};
constexpr pipp_idma_cfg_t cre_input{.cre_mode = true};
constexpr pipp_idma_cfg_t second_input{.chan = 1};

constexpr color_pipe_cfg_t color_pipe(std::uint32_t mode, const depogo_cfg_t &depogo,
                                      const color_reg_enhance_cfg_t &cre = no_trapping,
                                      const pipp_idma_cfg_t &input = plain_input,
                                      const contone_pogo_cfg_t &pad = pad_mode_1,
                                      const sc_csc_cfg_t &csc = convert)
{
    return {mode, &pad, &depogo, &color_replace, &text_merge, &csc, &cre, &input, &second_input};
}

// --- start-up, interrupts and power

// Bits 1 and 0 of the configuration register. What they mean isn't known.
struct pipp_top_cfg_t {
    bool flag_b1, flag_b0;
};

void pipp_set_config(const pipp_top_cfg_t &cfg)
{
    std::uint32_t value = register_write(reg_config, {{1, 1, cfg.flag_b1}, {0, 1, cfg.flag_b0}});
    PIPP_TRACE("PIPP: set cfg register 0x%x to 0x%x\n", reg_config, value);
}

void pipp_init_blocks()
{
    contone_pogo_init();
    object_type_pad_pogo_init();
    color_replace_init();
    color_reg_enhance_init();
    depogo_init();
    text_merge_init();
    sc_csc_init();
    pipp_idma_init();
    pipp_odma_init();
    pipp_set_config({.flag_b1 = true});
    irq_enable(interrupt);
}

void pipp_isr(std::uint32_t)
{
    std::uint32_t status = bus_read32(reg_interrupt_status);
    for (std::uint32_t chan = 0; chan < NUM_PIPP_IDMA_CHANNELS; ++chan) {
        if (status & 1u << chan)
            pipp_idma_isr(chan);
    }
    for (std::uint32_t chan = 0; chan < NUM_PIPP_ODMA_CHANNELS; ++chan) {
        if (status & 1u << (NUM_PIPP_IDMA_CHANNELS + chan))
            pipp_odma_isr(chan);
    }
}

void serve_message(const pipp_msg_t &msg)
{
    switch (msg.type) {
    case pipp_input_not_owned:
        PIPP_ERROR("*** PIPP  IDMA chan %d ownership ERROR! desc 0x%x\n", msg.chan, msg.desc);
        [[fallthrough]];
    case pipp_input_done:
        return pipp_idma_release_descriptors(msg.chan);
    case pipp_output_not_owned:
        PIPP_ERROR("*** PIPP ODMA chan %d ownership ERROR! desc 0x%x\n", msg.chan, msg.desc);
        [[fallthrough]];
    case pipp_output_done:
        return pipp_odma_release_descriptors_to_available_list(msg.chan);
    }
    PIPP_ERROR("*** DEFAULT HANDLER. MSG %d\n", msg.type);
    DBG_ASSERT(0);
}

void pipp_thread_func(std::uintptr_t)
{
    for (pipp_msg_t msg; tx_queue_receive(pipp.queue, &msg, TX_WAIT_FOREVER) == TX_SUCCESS;)
        serve_message(msg);
}

int pipp_pwr_callback(std::uint8_t level, std::uint8_t)
{
    if (level > pwr_mgr_off_e)
        return pwr_mgr_accepted;
    if (level == pwr_mgr_off_e)
        irq_disable(interrupt);
    else if (level == pwr_mgr_on_e && pipp.power_level == pwr_mgr_off_e)
        pipp_init_blocks();
    pipp.power_level = level;
    pwr_mgr_followed(pipp.power_driver, level);
    return pwr_mgr_accepted;
}

void pipp_pwr_init()
{
    PIPP_TRACE("%s()\r\n", __func__);
    pipp.power_driver = pwr_mgr_register_driver(power_name, pipp_pwr_callback, pwr_group_images);
    pwr_mgr_set_driver_mode(power_name, pwr_mgr_off_e);
}

}  // namespace

// Print modes (common/imaging/generators/pipe_modes.cpp) and self-tests name these by their number,
// so those that are equal stay.
constexpr color_pipe_cfg_t color_pipe_cfg_array[] = {
    color_pipe(0, four_planes),
    color_pipe(1, black_plane),
    color_pipe(2, four_planes, trapping, cre_input),
    color_pipe(3, four_planes, trapping, cre_input),
    color_pipe(4, black_plane),
    color_pipe(5, black_plane),
    color_pipe(6, four_planes),
    color_pipe(7, packed, trapping),
    color_pipe(8, packed),
    color_pipe(9, packed, trapping, plain_input, pad_mode_2, bypass),
    color_pipe(10, black_plane),
};

int color_pipe_set_config(const color_pipe_cfg_t *cfg)
{
    PIPP_TRACE("\n ******** %s ENTRY config: 0x%x mode %d\n", __func__, bus_address(cfg),
               cfg->cfg_mode);
    DBG_ASSERT_TEXT("cfg->cfg_mode == color_pipe_cfg_array[cfg->cfg_mode]->cfg_mode",
                    cfg->cfg_mode < std::size(color_pipe_cfg_array) &&
                        cfg == &color_pipe_cfg_array[cfg->cfg_mode]);
    contone_pogo_set_config(cfg->contone_pad_cfg);
    depogo_set_cfg(cfg->depogo_cfg);
    text_merge_set_cfg(cfg->text_merge_cfg);
    color_replace_set_cfg(cfg->color_replace_cfg);
    color_reg_enhance_set_cfg(cfg->cre_cfg);
    pipp_idma_set_config(cfg->idma_cfg_a);
    pipp_idma_set_config(cfg->idma_cfg_b);
    sc_csc_set_config(cfg->sc_csc_cfg);
    PIPP_TRACE("******** \n\n");
    return 0;
}

int pipp_post_event(const pipp_msg_t *msg)
{
    tx_status status = tx_queue_send(pipp.queue, msg, TX_NO_WAIT);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    return 0;
}

void pipp_init()
{
    PIPP_TRACE("%s ENTRY\n", __func__);
    irq_attach_handler(interrupt, interrupt_slot, pipp_isr, 0);
    pipp_init_blocks();
    pipp_pwr_init();
    tx_queue_create(pipp.queue, "", sizeof(pipp_msg_t) / sizeof(std::uint32_t), pipp.messages,
                    sizeof pipp.messages);
    threads_start(pipp.thread, "pipp_thread", pipp_thread_func,
                  {.stack_size = 4096, .priority = 5});
    pipp_cmd_init();
    PIPP_TRACE("%s EXIT\n", __func__);
}
