// The product's image sensor: the geometry of a line, its clocks, and when its LEDs are lit.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/gpio/gpio.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/scansen.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scanlog.h"

namespace {

struct line_geometry {
    sensor_margins margins;    // the pixels on the left are dark
    std::uint8_t start_pulse;  // its width, in clocks
};
constexpr line_geometry geometries[] = {
    {.margins = {.dpi = 300, .left = 84, .active = 2592, .right = 0}, .start_pulse = 4},
    {.margins = {.dpi = 600, .left = 84, .active = 5184, .right = 0}, .start_pulse = 6},
    {.margins = {.dpi = 1200, .left = 84, .active = 10368, .right = 0}, .start_pulse = 8},
};

const line_geometry *find_geometry(std::uint32_t dpi)
{
    const auto found =
        std::ranges::find(geometries, dpi, [](const auto &each) { return each.margins.dpi; });
    return found != std::end(geometries) ? found : nullptr;
}

// The pixel's frequency, and where the clocks have their edges: in scan clocks from the pixel's
// begin. A pixel takes 64, 60 or 56 of them.
struct pixel_clocks {
    std::uint32_t freq_khz;
    std::uint8_t sensor[2];
    std::uint8_t afe[4];  // of the front end
    std::uint8_t sample[2];
};
constexpr pixel_clocks usual_clocks = {
    .freq_khz = 3906, .sensor = {18, 50}, .afe = {0, 16, 32, 48}, .sample = {23, 48}};
constexpr pixel_clocks feeder_mono_300_clocks = {
    .freq_khz = 4167, .sensor = {18, 48}, .afe = {0, 15, 30, 45}, .sample = {22, 45}};
constexpr pixel_clocks flatbed_color_600_clocks = {
    .freq_khz = 4464, .sensor = {16, 44}, .afe = {0, 14, 28, 42}, .sample = {20, 42}};

// Two scans need lines that are a little faster, to match their motor.
const pixel_clocks &choose_clocks(scan_cmode cmode, std::uint32_t dpi)
{
    if (scantask_is_adf_scan())
        return dpi == 300 && cmode == SCAN_CMODE_MONO ? feeder_mono_300_clocks : usual_clocks;
    return dpi == 600 && cmode == SCAN_CMODE_COLOR ? flatbed_color_600_clocks : usual_clocks;
}

// The front end gets its data a little after each edge of its first clock.
void fill_afe_steps(const pixel_clocks &clocks, scan_sensor_conf &conf)
{
    constexpr std::uint8_t delay = 5;
    constexpr std::uint8_t codes[] = {4, 5, 6, 31};  // their meaning isn't known
    for (unsigned i = 0; i < std::size(codes); ++i)
        conf.afe_steps[i] = {.position = static_cast<std::uint8_t>(clocks.afe[i] + delay),
                             .code = codes[i]};
}

// --- LEDs

struct {
    scan_triple<std::uint32_t> gate = {100, 100, 100};  // in percent, like the duty
    scan_triple<std::uint32_t> duty = {100, 100, 100};
    scan_cmode cmode = SCAN_CMODE_MONO;
    std::uint32_t scanx = 0;
} leds;

// The light is dimmed by its time in each line. Grey scans have green light.
void program_gates()
{
    // In pixels of the line.
    constexpr std::uint32_t first_lit = 80;
    constexpr std::uint32_t dark_part = 155;
    if (leds.scanx <= dark_part)
        return;
    const std::uint32_t longest = leds.scanx - dark_part;
    for (const scif_led led : {scif_led_red, scif_led_green, scif_led_blue}) {
        const bool is_lit = leds.cmode == SCAN_CMODE_COLOR || led == scif_led_green;
        const std::uint32_t width = leds.gate[led] * (longest * leds.duty[led] / 100) / 100;
        scif_set_led_gate(led, first_lit, first_lit + (is_lit ? width : 0));
    }
}

bool all_within(const scan_triple<std::uint32_t> &percents, std::uint32_t least)
{
    return std::ranges::all_of(percents,
                               [=](std::uint32_t each) { return each >= least && each <= 100; });
}

}  // namespace

void scansen_onetime_init()
{
    constexpr unsigned sensor_pin = 30;  // stays low; what it does to the sensor isn't known
    gpio_handle_t pin = nullptr;
    const int err = gpio_open(&pin, GPIO_BANK_B, sensor_pin, GPIO_DIRECTION_OUTPUT,
                              GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    DBG_ASSERT(err == 0);
}

SCANERR scansen_get_margins(std::uint32_t dpi, sensor_margins &margins)
{
    const line_geometry *geometry = find_geometry(dpi);
    if (geometry == nullptr) {
        margins.dpi = 0;
        scanlog_print1("%s invalid/unknown DPI %d\n", __func__, dpi);
        return SCANERR_INVALID_PARAM;
    }
    margins = geometry->margins;
    scanlog_print2("%s dpi=%d left=%d active=%d right=%d\n", __func__, dpi, margins.left,
                   margins.active, margins.right);
    return SCANERR_NONE;
}

SCANERR scansen_calc_scanx(std::uint32_t, std::uint32_t dpi, std::uint32_t &scanx)
{
    if (const line_geometry *geometry = find_geometry(dpi)) {
        const sensor_margins &line = geometry->margins;
        scanx = line.left + line.active + line.right;
    } else {
        scanlog_print1("%s invalid/unknown DPI %d\n", __func__, dpi);
    }
    return SCANERR_NONE;
}

SCANERR scansen_setup(scan_cmode cmode, std::uint32_t dpi)
{
    scanlog_print2("%s cmode=%d dpi=%d\n", __func__, cmode, dpi);
    return SCANERR_NONE;
}

void scansen_get_sensor_conf(std::uint32_t, scan_cmode cmode, std::uint32_t dpi,
                             scan_sensor_conf &conf)
{
    // What the flags and the sequence mean isn't known.
    conf = {.flags = {1, 0, 0, 0, 1, 1, 0, 0}, .enable_external = true, .enable_parallel = true};
    conf.sequence[0] = 59;
    const line_geometry *geometry = find_geometry(dpi);
    conf.start_pulse_off = geometry != nullptr ? geometry->start_pulse : geometries[0].start_pulse;
    if (geometry == nullptr) {
        scanlog_print1("%s invalid/unknown DPI %d... defaulting SP width to 4 clocks (300dpi)\n",
                       __func__, dpi);
        return;
    }

    const pixel_clocks &clocks = choose_clocks(cmode, dpi);
    conf.sensor_freq_khz = clocks.freq_khz;
    std::ranges::copy(clocks.sensor, conf.sensor_clock[0].edge);
    std::ranges::copy(clocks.afe, conf.afe_clock[0].edge);
    std::ranges::copy(clocks.sample, conf.afe_clock[3].edge);
    fill_afe_steps(clocks, conf);
}

// The chips are read out one after another, so nothing is interleaved.
SCANERR scansen_get_cisx_conf(std::uint32_t, cisxsensor &)
{
    return SCANERR_NO_ENTRY;
}

// The LEDs need no time to warm up.
SCANERR scansen_lamp_on()
{
    return SCANERR_NONE;
}

SCANERR scansen_pause()
{
    return SCANERR_NONE;
}

SCANERR scansen_resume()
{
    return SCANERR_NONE;
}

void scansen_set_led_enable(std::uint32_t, bool red, bool green, bool blue)
{
    scif_set_led_enables(red, green, blue);
}

void scansen_leds_off()
{
    scif_set_led_enables(false, false, false);
}

void scansen_set_led_gates(std::uint32_t, scan_cmode cmode, std::uint32_t scanx, std::uint32_t red,
                           std::uint32_t green, std::uint32_t blue)
{
    leds.gate = {red, green, blue};
    DBG_ASSERT_TEXT("gateR>=0 && gateR<=100", all_within(leds.gate, 0));
    leds.cmode = cmode;
    leds.scanx = scanx;
    program_gates();
}

void scansen_set_led_duty(std::uint32_t, std::uint32_t red, std::uint32_t green, std::uint32_t blue)
{
    leds.duty = {red, green, blue};
    DBG_ASSERT_TEXT("dutyR>0 && dutyR<=100", all_within(leds.duty, 1));
    scif_led_duty(100, 100, 100);
    program_gates();
}
