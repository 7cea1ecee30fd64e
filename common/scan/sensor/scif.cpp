#include "common/scan/sensor/scif.h"

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/registers/registers.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scif_registers.h"
#include "common/scan/support/safeint.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

constexpr unsigned clock_bit = 0;  // of the control register
constexpr unsigned execute_bit = 1;
constexpr unsigned interrupt_bit = 2;
constexpr unsigned reset_bit = 4;
constexpr unsigned second_interrupt_bit = 7;  // which interrupt isn't known
constexpr std::uint32_t SCIF_SCTRL_INTERRUPTS = 1u << interrupt_bit | 1u << second_interrupt_bit;

constexpr std::uint32_t SCAN_CFG1_R = 0xF000;             // SCFG1 after a reset
constexpr std::uint32_t SCAN_STAT_R = SCIF_SSTAT_QEMPTY;  // SSTAT then
constexpr std::uint32_t no_edges = 0xFFFFFFFF;

constexpr std::uint32_t led_pwm_period = 0x80;

struct register_value {
    std::uint32_t address, value;
};

// SCLK, ACLK and LDATA hold places in the pixel's period. 0xFF is none: no edge of a clock, no step
// of the front end's data.
constexpr register_value reset_values[] = {
    {SCFG1, SCAN_CFG1_R},
    {SCFG2, 0},
    {SCFG3, 0},
    {SCTRL, 0},
    {SCANX, 0},
    {SCYCLE, 0},
    {STCFG1, 0x00FF00FF},
    {STCFG2, 0x00FF00FF},
    {STCFG3, no_edges},
    {STCFG4, no_edges},
    {CCFG, 0x00FFFFFF},
    {SCLK1, no_edges},
    {SCLK2, no_edges},
    {SCLK3, no_edges},
    {SCLK4, no_edges},
    {SCLK5, no_edges},
    {SCLK6, no_edges},
    {ACLK1, no_edges},
    {ACLK2, no_edges},
    {ACLK3, no_edges},
    {ACLK4, no_edges},
    {ACLK5, no_edges},
    {LDATA10, 0xFF00FF00},
    {LDATA20, 0xFF00FF00},
    {LDATA30, 0xFF00FF00},
    {LDATA40, 0xFF00FF00},
    {LDATA50, 0xFF00FF00},
    {LDATA60, 0xFF00FF00},
    {PSEQ1, 0},
    {PSEQ2, 0},
    {BPWM, 0x0FFF0000},
    {LPWMCFG, 0},
    {LPWM0, 0},
    {LPWM1, 0},
    {LPWM2, 0},
    {LED0, 0},
    {LED1, 0},
    {LED2, 0},
};

}  // namespace

void scif_reset()
{
    scanlog_print2("%s\n", __func__);
    bus_write32(SCTRL, 0);
    bus_write32(SIACK, ~0u);
    bus_write32(SCFG1, 0);
    register_set_bit(SCTRL, reset_bit, true);
    cpu_spin_delay_usec(100);
    register_set_bit(SCTRL, reset_bit, false);
    cpu_spin_delay_usec(100);
    for (auto [address, value] : reset_values)
        bus_write32(address, value);

    DBG_ASSERT_TEXT("*SCIF_SCFG1==SCAN_CFG1_R", bus_read32(SCFG1) == SCAN_CFG1_R);
    std::uint32_t status = scif_get_status() & ~(SCIF_SSTAT_SCANYR | SCIF_SSTAT_UNEXPSYNC);
    DBG_ASSERT_TEXT_VALUE(
        "((*SCIF_SSTAT) & ~(SCIF_SSTAT_SCANYR|SCIF_SSTAT_UNEXPSYNC))==SCAN_STAT_R",
        status == SCAN_STAT_R, status);
    bus_write32(CFGARB, 1u << cfgarb_parallel_bit);
}

void scif_soft_reset()
{
    scanlog_print1("%s\n", __func__);
    register_set_bit(SCTRL, reset_bit, true);
    cpu_spin_delay_usec(1);
    register_set_bit(SCTRL, reset_bit, false);
}

void scif_set_cmode(scan_cmode cmode)
{
    register_set_bit(SCFG2, scfg2_color_bit, cmode != SCAN_CMODE_MONO);
}

void scif_set_scanx(std::uint32_t scanx)
{
    bus_write32(SCANX, scanx - 1);
}

void scif_set_dual_sensor(bool second)
{
    register_set(CFGARB, {{cfgarb_parallel_bit, 1, 1}, {cfgarb_second_sensor_bit, 1, second}});
}

std::uint32_t scif_calc_pixper(std::uint32_t sensor_freq_khz)
{
    return safeint_div_round(hwconfig_scan_mhz() * 1000, sensor_freq_khz);
}

void scif_set_pixper(std::uint32_t pixper)
{
    register_set(SCFG2, {scfg2_pixel_period(pixper - 1)});
}

std::uint32_t scif_get_pixper()
{
    return scfg2_pixel_period.read_from(bus_read32(SCFG2)) + 1;
}

std::uint32_t scif_calc_sclkper(scan_cmode, std::uint32_t, std::uint32_t scanx)
{
    return safeint_div_round(scanx, scif_sclkper_pixels);
}

void scif_set_mcfg(scif_line_start start, bool of_flatbed)
{
    register_write(MCFG, {mcfg_line_start(start), {mcfg_flatbed_bit, 1, of_flatbed}});
}

void scif_clock(bool enable)
{
    if (enable) {
        register_set_bit(SCTRL, clock_bit, true);
    } else if (scanimg_get_sensor_init_flag()) {
        register_set_bit(SCTRL, clock_bit, false);
        scanlog_print2("%s SCIF_SCTRL_SCANEN(disable)\n", __func__);
    } else {
        scanlog_print2("%s scif_sensor_stop\n", __func__);
    }
}

int scif_clock_close()
{
    scif_set_mcfg(scif_lines_free);
    if (scanimg_get_sensor_init_flag())
        return 1;
    scanimg_set_sensor_init_flag(true);
    scanlog_print2("%s \n", __func__);
    scif_clock(false);
    return 0;
}

void scif_set_ctrl_bits(bool execute, bool interrupt)
{
    register_set(SCTRL, {{execute_bit, 1, execute}, {interrupt_bit, 1, interrupt}});
}

bool scif_irq_disable()
{
    std::uint32_t control = bus_read32(SCTRL);
    bus_write32(SCTRL, control & ~SCIF_SCTRL_INTERRUPTS);
    return control & SCIF_SCTRL_INTERRUPTS;
}

void scif_irq_enable()
{
    bus_write32(SCTRL, bus_read32(SCTRL) | SCIF_SCTRL_INTERRUPTS);
}

std::uint32_t scif_get_status()
{
    return bus_read32(SSTAT);
}

bool scif_command_executing()
{
    return scif_get_status() & SCIF_SSTAT_EXECUTING;
}

void scif_wait_status(std::uint32_t mask)
{
    while (!(scif_get_status() & mask)) {
    }
}

void scif_ack(std::uint32_t status)
{
    constexpr std::uint32_t same_bits =
        SCIF_SSTAT_CMD_COMPLETE | SCIF_SSTAT_CMD_OVERRUN | SCIF_SSTAT_QUEUE_OVERRUN;
    constexpr std::uint32_t unexpected_sync = 1u << 4;
    bus_write32(SIACK,
                (status & same_bits) | (status & SCIF_SSTAT_UNEXPSYNC ? unexpected_sync : 0));
}

std::uint32_t scif_make_scmd(bool data, std::uint32_t sclkper, std::uint32_t scany)
{
    DBG_ASSERT(sclkper > 0);
    DBG_ASSERT(scany > 0);
    return (data ? SCIF_SCMD_DATA : 0) | scif_scmd_sclkper(sclkper - 1).bits() |
           scif_scmd_scany(scany - 1).bits();
}

std::uint32_t scif_queue_scmd(bool data, std::uint32_t sclkper, std::uint32_t scany)
{
    DBG_ASSERT_TEXT("!(*SCIF_SSTAT & SCIF_SSTAT_QFULL)", !(scif_get_status() & SCIF_SSTAT_QFULL));
    std::uint32_t command = scif_make_scmd(data, sclkper, scany);
    bus_write32(SCMD, command);
    DBG_ASSERT_TEXT("!(*SCIF_SSTAT & SCIF_SSTAT_QEMPTY)", !(scif_get_status() & SCIF_SSTAT_QEMPTY));
    return command;
}

void scif_set_led_gate(scif_led led, std::uint32_t on, std::uint32_t off)
{
    std::uint32_t gate = LED0 + led * (LED1 - LED0);
    register_set(gate, {led_on_pixel(on)});
    register_set(gate, {led_off_pixel(off)});
}

void scif_set_led_enables(bool red, bool green, bool blue)
{
    register_set(SCFG2, {{scfg2_red_led_bit, 1, red},
                         {scfg2_green_led_bit, 1, green},
                         {scfg2_blue_led_bit, 1, blue}});
}

void scif_led_duty(std::uint32_t red, std::uint32_t green, std::uint32_t blue)
{
    scanlog_print2("%s duty:R:G:B %d :%d :%d\n", __func__, red, green, blue);
    register_set(LPWMCFG, {lpwmcfg_period(led_pwm_period)});
    for (std::uint32_t pwm : {LPWM0, LPWM1, LPWM2})
        register_write(pwm, {lpwm_upper_half, lpwm_lit(led_pwm_period)});
}
