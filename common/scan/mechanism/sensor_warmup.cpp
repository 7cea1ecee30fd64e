// sensor_warmup.cpp: the sensor's first lines after the start, which nobody reads.
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scansen.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scanlog.h"

void scan_cmdq_sensor_warmup()
{
    constexpr std::uint32_t dpi = 300;
    constexpr std::uint32_t scanx = 2676;  // the sensor's pixels at that resolution
    constexpr std::uint32_t rows = 20;
    constexpr std::uint32_t running_usec = 10'000;

    scanimg_set_sensor_init_flag(true);
    scan_interrupt_disable();  // until scan_cmdq_launch()
    scif_queue_scmd(!scif_with_pixels, scif_calc_sclkper(SCAN_CMODE_NONE, dpi, scanx), rows);
    scan_sensor_conf conf;
    scansen_get_sensor_conf(scanimg_only_sensor, SCAN_CMODE_NONE, dpi, conf);
    scif_sensor_setup(conf);
    scanimg_set_scanx(scanx);
    scif_set_pixper(scif_calc_pixper(conf.sensor_freq_khz));

    scanlog_print2("TR begin\n");
    scif_clock(true);
    scif_set_ctrl_bits(scif_execute);
    cpu_spin_delay_usec(running_usec);
    scif_set_ctrl_bits(!scif_execute);
    scanlog_print2("TR end\n");
    scif_clock(false);
}
