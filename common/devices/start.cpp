#include "common/devices/start.h"

#include "common/base/debug/console.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/base/version/version.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/bootspi/bootspi.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/config/board_pins.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/delay/delay_mgr.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/engine/adc.h"
#include "common/devices/engine/fuser.h"
#include "common/devices/engine/laser.h"
#include "common/devices/engine/sensors.h"
#include "common/devices/engine/stepper.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/hips_pll/hips_pll.h"
#include "common/devices/i2c/i2c.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/pwm/pwm.h"
#include "common/devices/spi/spi.h"
#include "common/devices/timer/timer.h"
#include "common/devices/uart/uart.h"
#include "common/devices/usb/usb_phy.h"
#include "common/files/datafs/datafs.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/ufs/ufs.h"
#include "common/system/jobs/resource_mgr.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/platform/platform.h"
#include "common/system/power/erp_mgr.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/router/router.h"
#include "common/system/strings/string_mgr.h"

namespace {

// clang-format off
constexpr void (*console[])() = {
    cmd_init,  // before all that register a command
    fw_version_cmd_init,
    board_pins_init,
    logger_init,
    pwr_mgr_init_objects,  // before all that register a power driver
    interrupt_pwr_init,
    uart_init,
    dbg_init,
    [] {
        ufs_set_stdout_writer(dbg_stdio_write);
        ufs_set_stderr_writer(dbg_stdio_write);
    },
    gloss_cmd_register,
    hips_pll_init,
    [] { usb_phy_init(); },  // in a lambda, since it returns a result
    hwconfig_apply_clocks,
    timer_init,
    sys_init_create_flags,  // before the first thread waits for the others
    mem_api_init,
    logger_cmd_init,
};

constexpr void (*drivers[])() = {
    gpio_init,
    spi_init,
    cdma_init,
    ufs_init,
    datafs_init,
    router_init,  // takes all mailboxes away: before the first module has one
    resource_mgr_init,
    sys_job_mgr_init,
    connect_mgr_init,  // before all that register a parser
    asic_pwr_init,
    cpu_pwr_init,
    hwconfig_cmd_init,
    i2cInit,
};

constexpr void (*platform[])() = {
    plat_vars_init,
    plat_machine_config_init,
    pwr_mgr_start,
    erp_mgr_init,
};

constexpr void (*engine_devices[])() = {
    string_mgr_init,
    delay_mgr_init,
    pwm_init,
    dec_sensor_init,
    dec_adc_init,
    dec_fuser_init,
    dec_laser_init,
    stepper_init,
};
// clang-format on

}  // namespace

constexpr start_table console_services = console;
constexpr start_table driver_services = drivers;
constexpr start_table platform_services = platform;
constexpr start_table engine_device_services = engine_devices;
