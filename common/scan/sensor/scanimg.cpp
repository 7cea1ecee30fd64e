#include "common/scan/sensor/scanimg.h"

#include <algorithm>
#include <optional>
#include <span>

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/safeint.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"

namespace {

struct sensor_settings {
    std::optional<scan_cmode> cmode;
    std::optional<std::uint32_t> scanx, pixper, dpi, sensor_bitmask;
    bool is_open = false;
    scan_triple<bool> led_enable = {true, true, true};
    scanimg_percents duty = {100, 100, 100};
    scanimg_percents exposure = {100, 100, 100};
    scan_triple<std::int32_t> offset = {};
    scanimg_percents gain = {100, 100, 100};
};

constexpr unsigned most_sensors = 16;
constexpr std::uint32_t most_gain = 1000;  // percent

sensor_settings scanimg_self[most_sensors];
bool scan_sensor_init_flag;  // see scanimg_set_sensor_init_flag()

std::span<sensor_settings> sensors_in_use()
{
    return std::span{scanimg_self}.first(scan_num_blocks);
}

bool all_are_open()
{
    return std::ranges::all_of(sensors_in_use(), &sensor_settings::is_open);
}

void check_open()
{
    DBG_ASSERT_TEXT("scanimg_self[i].is_open", all_are_open());
}

sensor_settings &open_sensor(std::uint32_t sensor_num)
{
    DBG_ASSERT(sensor_num < most_sensors);
    DBG_ASSERT(scanimg_self[sensor_num].is_open);
    return scanimg_self[sensor_num];
}

void check_percents(const scanimg_percents &percents, std::uint32_t least, std::uint32_t most,
                    const char *const (&texts)[3])
{
    for (unsigned color = 0; color < percents.size(); ++color)
        DBG_ASSERT_TEXT_VALUE(texts[color], percents[color] >= least && percents[color] <= most,
                              percents[color]);
}

void program_interface(scan_cmode cmode, const scan_sensor_conf &conf)
{
    if (!scan_sensor_init_flag) {
        scanlog_print2(
            "scanimg_open  mono scan,not set scan_sensor_init_flag_set, scif_sensor_setup\n");
        return scif_sensor_setup_partial(conf);
    }
    scif_reset();
    scif_sensor_setup(conf);
    if (cmode == SCAN_CMODE_COLOR) {
        scanlog_print2("scanimg_open  color scan, not set,scan_sensor_init_flag_set\n");
    } else if (smech_get_flag_state() == smech_analog_done) {
        scanlog_print2("scanimg_open  mono scan,scan_sensor_init_flag_set, "
                       "not do scif_rest till scan job end\n");
        scan_sensor_init_flag = false;
    }
}

void apply_leds()
{
    scan_cmode cmode = scanimg_get_cmode();
    std::uint32_t scanx = scanimg_get_scanx();
    for (std::uint32_t i = 0; i < scan_num_blocks; ++i) {
        const auto &[red_on, green_on, blue_on] = scanimg_self[i].led_enable;
        const auto &[red, green, blue] = scanimg_self[i].exposure;
        const auto &[red_duty, green_duty, blue_duty] = scanimg_self[i].duty;
        if (cmode == SCAN_CMODE_MONO) {
            // Green light alone. The times of the other LEDs, which are off, only have to be valid.
            scansen_set_led_enable(i, false, green_on, false);
            scansen_set_led_gates(i, cmode, scanx, 1, green, 1);
            scansen_set_led_duty(i, 1, green_duty, 1);
        } else {
            scansen_set_led_enable(i, red_on, green_on, blue_on);
            scansen_set_led_gates(i, cmode, scanx, red, green, blue);
            scansen_set_led_duty(i, red_duty, green_duty, blue_duty);
        }
        if (scan_get_debug_flags() & SCAN_CONFIG_NOLEDS)
            scansen_set_led_enable(i, false, false, false);
    }
}

}  // namespace

void scanimg_hw_init()
{
    scif_reset();
    afe_onetime_init();
    scansen_onetime_init();
}

void scanimg_open(scan_cmode cmode, std::uint32_t dpi, std::uint32_t sensor_bitmask)
{
    DBG_ASSERT(sensor_bitmask != 0);
    for (sensor_settings &sensor : scanimg_self) {
        DBG_ASSERT_TEXT("scanimg_self[i].is_open==false", !sensor.is_open);
        sensor = {};
    }

    scan_sensor_conf conf;
    scansen_get_sensor_conf(scanimg_only_sensor, cmode, dpi, conf);
    program_interface(cmode, conf);
    DBG_ASSERT_TEXT("sc.sensor_freq_khz != 0", conf.sensor_freq_khz != 0);
    std::uint32_t pixper = scif_calc_pixper(conf.sensor_freq_khz);
    scif_set_pixper(pixper);

    for (sensor_settings &sensor : sensors_in_use()) {
        sensor.dpi = dpi;
        sensor.cmode = cmode;
        sensor.pixper = pixper;
        sensor.sensor_bitmask = sensor_bitmask;
        sensor.is_open = true;
    }
}

SCANERR scanimg_setup()
{
    scan_cmode cmode = scanimg_get_cmode();
    std::uint32_t dpi = scanimg_get_dpi();
    check_open();
    scif_set_cmode(cmode);
    std::uint32_t scanx = 0;
    SCANERR scerr = scansen_calc_scanx(scanimg_only_sensor, dpi, scanx);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    scerr = scansen_setup(cmode, dpi);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("%s scansen_setup failed scerr=%d\n", __func__, scerr);
        return scerr;
    }
    scanimg_set_scanx(scanx);
    return SCANERR_NONE;
}

SCANERR scanimg_run()
{
    check_open();
    apply_leds();
    return scansen_lamp_on();
}

SCANERR scanimg_scanning_pause()
{
    scanlog_print2("%s\n", __func__);
    check_open();
    return scansen_pause();
}

SCANERR scanimg_scanning_resume()
{
    scanlog_print2("%s\n", __func__);
    check_open();
    return scansen_resume();
}

void scanimg_stop()
{
    if (all_are_open())
        scansen_leds_off();
}

void scanimg_close()
{
    if (!all_are_open())
        return;
    for (sensor_settings &sensor : scanimg_self)
        sensor = {};
    sccplite_acyc_stop();
    scanlog_print2("[test]  sccplite_acyc_stop\n");
}

void scanimg_set_sensor_init_flag(bool on)
{
    scan_sensor_init_flag = on;
}

bool scanimg_get_sensor_init_flag()
{
    return scan_sensor_init_flag;
}

scan_cmode scanimg_get_cmode()
{
    DBG_ASSERT_TEXT("scanimg_self[0].cmode_not_null", scanimg_self[0].cmode);
    return *scanimg_self[0].cmode;
}

std::uint32_t scanimg_get_dpi()
{
    DBG_ASSERT_TEXT("scanimg_self[0].dpi_not_null", scanimg_self[0].dpi);
    return *scanimg_self[0].dpi;
}

std::uint32_t scanimg_get_sensor_bitmask()
{
    DBG_ASSERT_TEXT("scanimg_self[0].sensor_bitmask_not_null", scanimg_self[0].sensor_bitmask);
    return *scanimg_self[0].sensor_bitmask;
}

std::uint32_t scanimg_get_scanx()
{
    DBG_ASSERT_TEXT("scanimg_self[0].scanx_not_null", scanimg_self[0].scanx);
    return *scanimg_self[0].scanx;
}

std::uint32_t scanimg_get_pixper()
{
    DBG_ASSERT_TEXT("scanimg_self[0].pixper_not_null", scanimg_self[0].pixper);
    return *scanimg_self[0].pixper;
}

void scanimg_set_scanx(std::uint32_t scanx)
{
    scif_set_scanx(scanx);
    for (sensor_settings &sensor : sensors_in_use())
        sensor.scanx = scanx;
}

void scanimg_align_scanx(std::uint32_t &scanx, std::uint32_t align_to, bool pad)
{
    std::uint32_t new_scanx = (scanx + (pad ? align_to - 1 : 0)) / align_to * align_to;
    scanlog_print2(pad ? "%s pad scanx from 0x%x to 0x%x\n"
                       : "%s truncate scanx from 0x%x to 0x%x\n",
                   __func__, scanx, new_scanx);
    scanx = new_scanx;
}

std::uint32_t scanimg_calc_sclkper_from_line_time(std::uint32_t line_time)
{
    scanlog_print2("%s scan_line_time=%d\n", __func__, line_time);
    std::uint32_t scanx = scanimg_get_scanx();
    std::uint32_t pixper = scanimg_get_pixper();
    scan_cmode cmode = scanimg_get_cmode();
    std::uint32_t dpi = scanimg_get_dpi();
    std::uint32_t sclkper = scif_calc_sclkper(cmode, dpi, scanx);
    scanlog_print2("%s scanx=%d pixper=%d cmode=%d dpi=%d sclkper=%d\n", __func__, scanx, pixper,
                   cmode, dpi, sclkper);

    std::uint32_t least_line_time = scanimg_calc_line_time(sclkper);
    scanlog_print2("%s scanx_in_usec=%d\n", __func__, least_line_time);
    if (line_time < least_line_time)
        scanlog_print1("%s scan line should be increased from %d to %d\n", __func__, line_time,
                       least_line_time);
    return line_time * hwconfig_scan_mhz() / (pixper * scif_sclkper_pixels);
}

std::uint32_t scanimg_calc_line_time(std::uint32_t sclkper)
{
    return safeint_div_round(sclkper * scanimg_get_pixper() * scif_sclkper_pixels,
                             hwconfig_scan_mhz());
}

std::uint32_t scanimg_get_line_time()
{
    check_open();
    return scanimg_calc_line_time(scan_cmdq_get_sclkper());
}

void scanimg_set_exposure(std::uint32_t sensor, const scanimg_percents &exposure)
{
    check_percents(exposure, 0, 100,
                   {"expR>=0 && expR<=100", "expG>=0 && expG<=100", "expB>=0 && expB<=100"});
    open_sensor(sensor).exposure = exposure;
}

scanimg_percents scanimg_get_exposure(std::uint32_t sensor)
{
    return open_sensor(sensor).exposure;
}

void scanimg_set_led_duty(std::uint32_t sensor, const scanimg_percents &duty)
{
    check_percents(duty, 1, 100,
                   {"dutyR>0 && dutyR<=100", "dutyG>0 && dutyG<=100", "dutyB>0 && dutyB<=100"});
    open_sensor(sensor).duty = duty;
}

scanimg_percents scanimg_get_led_duty(std::uint32_t sensor)
{
    return open_sensor(sensor).duty;
}

void scanimg_set_led_enable(std::uint32_t sensor, const scan_triple<bool> &on)
{
    open_sensor(sensor).led_enable = on;
}

scan_triple<bool> scanimg_get_led_enable(std::uint32_t sensor)
{
    return open_sensor(sensor).led_enable;
}

void scanimg_set_analog_gain(std::uint32_t sensor, const scanimg_percents &gain)
{
    open_sensor(sensor);
    scanimg_force_analog_gain(sensor, gain);
}

void scanimg_force_analog_gain(std::uint32_t sensor, const scanimg_percents &gain)
{
    check_percents(gain, 1, most_gain,
                   {"red_gain>0 && red_gain<=1000", "green_gain>0 && green_gain<=1000",
                    "blue_gain>0 && blue_gain<=1000"});
    scanimg_self[sensor].gain = gain;
}

scanimg_percents scanimg_get_analog_gain(std::uint32_t sensor)
{
    return open_sensor(sensor).gain;
}

void scanimg_set_analog_offset(std::uint32_t sensor, const scan_triple<std::int32_t> &offset)
{
    scanimg_self[sensor].offset = offset;
}

scan_triple<std::int32_t> scanimg_get_analog_offset(std::uint32_t sensor)
{
    return open_sensor(sensor).offset;
}

void scanimg_apply_afe()
{
    for (unsigned i = 0; i < scan_num_blocks; ++i) {
        const auto &[red, green, blue] = scanimg_self[i].offset;
        const auto &[red_gain, green_gain, blue_gain] = scanimg_self[i].gain;
        scanlog_print2("AFE_V: offset=%d %d %d gains %d %d %d\n", red, green, blue, red_gain,
                       green_gain, blue_gain);
        scansen_set_afe_offsets(i, red, green, blue);
        scansen_set_afe_gains(i, red_gain, green_gain, blue_gain);
    }
}
