#include "oem/brivan/mfp_tesmar/init/startup.h"

#include <cstddef>
#include <cstdint>

#include "common/base/debug/assert.h"
#include "common/base/debug/console.h"
#include "common/base/debug/cpp_support.h"
#include "common/base/debug/exceptions.h"
#include "common/base/debug/logger.h"
#include "common/base/delay/delay_mgr.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/base/startup/utils.h"
#include "common/base/threads/posix_ostools.h"
#include "common/base/version/version.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/bootspi/bootspi.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/config/board_pins.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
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
#include "common/devices/jbig/jbig.h"
#include "common/devices/jpeg/session/jpeg_session.h"
#include "common/devices/pipp/pipp.h"
#include "common/devices/pipr/pipr.h"
#include "common/devices/pwm/pwm.h"
#include "common/devices/spi/spi.h"
#include "common/devices/timer/timer.h"
#include "common/devices/uart/uart.h"
#include "common/devices/usb/usb_device.h"
#include "common/devices/usb/usb_phy.h"
#include "common/files/archives/z_decompress_archive.h"
#include "common/files/datafs/datafs.h"
#include "common/files/romfiles/romfiles.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/ufs/ufs.h"
#include "common/imaging/generators/generators.h"
#include "common/network/http/http.h"
#include "common/network/http_console/dbghttp.h"
#include "common/network/interface/net_iface.h"
#include "common/network/settings/service_settings.h"
#include "common/network/sntp/sntp.h"
#include "common/pages/modes/table_commands.h"
#include "common/pages/settings/printvar.h"
#include "common/print/engine/engine.h"
#include "common/print/manager/job_mgr.h"
#include "common/print/manager/print_mgr.h"
#include "common/print/parsers/cmd/cmd_parser.h"
#include "common/print/parsers/pcl/pcl_relay.h"
#include "common/print/parsers/pjl/pjl_parser.h"
#include "common/print/parsers/raster/raster_parser.h"
#include "common/print/parsers/zjstream/zj_parser.h"
#include "common/print/reports/internal_page.h"
#include "common/print/reports/pipe/internal_page_pipe.h"
#include "common/print/toner/toner.h"
#include "common/print/video/print_video.h"
#include "common/print/video/video_driver.h"
#include "common/scan/counters/scan_counters.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/settings/scanplat.h"
#include "common/services/airprint/airprint.h"
#include "common/services/discovery/llmnr/llmnr.h"
#include "common/services/discovery/mdns/mdns.h"
#include "common/services/discovery/nbns/nbns.h"
#include "common/services/discovery/slp/slp.h"
#include "common/services/ipp/ipp.h"
#include "common/services/jobs/smjob.h"
#include "common/services/snmp/snmp.h"
#include "common/settings/nvram/nvram.h"
#include "common/settings/oid/oid.h"
#include "common/system/jobs/resource_mgr.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/platform/platform.h"
#include "common/system/power/erp_mgr.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/router/router.h"
#include "common/system/statistics/statistics.h"
#include "common/system/strings/string_mgr.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "kits/kernel/start.h"
#include "oem/brivan/common/platform/platform_oids.h"
#include "oem/brivan/mfp_tesmar/init/tick_power.h"
#include "oem/brivan/mfp_tesmar/interpreter/jux_parser.h"
#include "oem/brivan/mfp_tesmar/network/usb_channels.h"
#include "oem/brivan/mfp_tesmar/web/site.h"
#include "ports/filesystem/fs_init.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_SYSTEM);
constexpr std::uint32_t boot_loader_word = 0xFF200038;  // service tools ask for it
constexpr std::uint32_t init_stack_size = 5120;
constexpr char wifi_driver_version[] = "2013_threadx_arvo2100--v0.18";

struct {
    std::byte *freeMemoryStart = nullptr;  // the system heap
    std::uint32_t size = 0;
    bool keeps_settings = false;
    void (*when_started)() = nullptr;
} startup;

void print_banner()
{
    static constexpr char line[] = "=======================================================\n";
    dbg_printf(line);
    dbg_printf("%s\n", wifi_driver_version);
    dbg_printf("FW Rev: %s %s,T:%d\n", fw_version_string, fw_build_string, tx_time_get());
    dbg_printf("freeMemoryStart=0x%08x, size=%d\n", bus_address(startup.freeMemoryStart),
               startup.size);
    dbg_printf(line);
}

void start_nvram()
{
    startup.keeps_settings = nvram_init() == 0;
}

void report_missing_nvram()
{
    if (!startup.keeps_settings)
        dbg_printf("!!!!!!!!!!!ERROR!!!!!!!!!!  nvram is not initialized\n");
}

void start_network()
{
    net_link_config_set_enabled(plat_net_supported(), false);  // no Wi-Fi module is fitted
    net_iface_init();
    net_iface_oids_init();
}

// For a service that stays off when the printer can't keep settings.
template <void (*start)()>
void with_nvram()
{
    if (startup.keeps_settings)
        start();
}

// Every service in the order of its start. A start function creates the service's objects, threads
// and commands; the threads then wait for the others in SysWaitForInit().
// clang-format off
constexpr void (*services[])() = {
    cmd_init,
    fw_version_cmd_init,
    board_pins_init,
    logger_init,
    pwr_mgr_init_objects,
    interrupt_pwr_init,
    uart_init,
    dbg_init,
    gloss_cmd_register,
    hips_pll_init,
    [] { usb_phy_init(); },
    hwconfig_apply_clocks,
    timer_init,
    sys_init_create_flags,
    mem_api_init,
    logger_cmd_init,
    print_banner,
    gpio_init,
    spi_init,
    cdma_init,
    ufs_init,
    datafs_init,
    router_init,
    resource_mgr_init,
    sys_job_mgr_init,
    connect_mgr_init,
    asic_pwr_init,
    cpu_pwr_init,
    hwconfig_cmd_init,
    i2cInit,
    consumable_init,
    eeprom_init,
    [] { InitBootSpiAPI(); },
    start_nvram,
    romfiles_init,
    jpegdrvr_init,
    acl_init,
    cmd_parser_init,
    toner_interface_init,
    plat_vars_init,
    plat_machine_config_init,
    [] { scanplat_set_has_adf(plat_adf_supported() != 0); },
    pwr_mgr_start,
    erp_mgr_init,
    with_nvram<string_mgr_init>,
    with_nvram<delay_mgr_init>,
    with_nvram<pwm_init>,
    with_nvram<dec_sensor_init>,
    with_nvram<dec_adc_init>,
    with_nvram<dec_fuser_init>,
    with_nvram<dec_laser_init>,
    with_nvram<stepper_init>,
    with_nvram<scanman_init>,
    with_nvram<printvar_init>,
    with_nvram<job_mgr_init>,
    with_nvram<print_mgr_init>,
    with_nvram<engine_init>,
    with_nvram<video_init>,
    with_nvram<print_video_init>,
    with_nvram<engine_lists_init>,
    pjl_parser_init,
    jux_parser_init,
    [] { usb_device_init(); },
    with_nvram<pcl_relay_init>,
    with_nvram<internal_page_init>,
    with_nvram<zj_parser_init>,
    with_nvram<urf_parser_init>,
    report_missing_nvram,
    with_nvram<oid_controller_init>,
    with_nvram<platform_oids_init>,
    with_nvram<scan_counter_oids_init>,
    with_nvram<start_network>,
    with_nvram<net_service_settings_init>,
    with_nvram<net_mdns_init>,
    with_nvram<net_nbns_init>,
    with_nvram<net_slp_init>,
    with_nvram<net_llmnr_init>,
    with_nvram<net_snmp_init>,
    with_nvram<net_sntp_init>,
    with_nvram<http_init>,
    with_nvram<usb_channels_init>,
    with_nvram<web_site_init>,
    with_nvram<dbghttp_init>,
    with_nvram<fs_thread_start>,
    with_nvram<jbig_init>,
    with_nvram<smjob_init>,
    with_nvram<airprint_init>,
    with_nvram<ipp_init>,
    with_nvram<pipp_init>,
    with_nvram<color_table_commands_init>,
    with_nvram<pipr_init>,
    with_nvram<generators_init>,
    with_nvram<statistics_config_init>,
    with_nvram<tick_pwr_init>,
    with_nvram<utils_init>,
    with_nvram<internal_page_pipe_init>,
    with_nvram<zarch_cmd_register>,
    plat_build_1284_device_id,
    plat_finish_restore,
};
// clang-format on

void *run_init_thread(void *)
{
    for (auto start : services)
        start();
    SysInitDone(0);
    if (startup.keeps_settings)
        SysInitSetStage4();  // there is no panel to wait for
    if (startup.when_started)
        startup.when_started();
    return nullptr;
}

// The kernel's one call before it runs threads.
void define_application(void *first_free_memory)
{
    irq_controller_init();
    irq_attach_handler(tick_interrupt, 0, tx_tick_interrupt, tick_interrupt);
    irq_enable(tick_interrupt);

    std::uint32_t ram_start = hwconfig_ddr_base();
    std::uint32_t ram_size = hwconfig_ddr_size();
    std::uint32_t first_free = bus_address(first_free_memory);
    DBG_ASSERT_TEXT("freeMemoryStart > (uint32_t*)ram_start", first_free > ram_start);
    DBG_ASSERT_TEXT("ram_start + ram_size > (uint32_t)pFreeMem", ram_start + ram_size > first_free);

    std::uint32_t reserved_top = hwconfig_reserved_top();
    if (reserved_top != 0)
        mem_init_uncached_heap(bus_pointer<void>(ram_start + ram_size - reserved_top),
                               reserved_top);
    startup.freeMemoryStart = static_cast<std::byte *>(first_free_memory);
    startup.size = ram_start + ram_size - reserved_top - first_free;
    mem_init_sys_heap(startup.freeMemoryStart, startup.size);

    static px_thread *init_thread;
    posix_create_thread(&init_thread, run_init_thread, nullptr, "initTh", init_stack_size,
                        (POSIX_THR_PRI_HIGHEST + POSIX_THR_PRI_LOWEST) / 2);
}

void prepare_core()
{
    cpp_install_terminate_handler();
    cpu_set_vectors({.irq = irq_serve_request, .fault = exc_serve_fault});
    hwconfig_read_boot_words();
    acl_set_boot_word(bus_read32(boot_loader_word));
    hwconfig_apply_clocks();
}

}  // namespace

void firmware_start(void (*when_started)())
{
    startup.when_started = when_started;
    prepare_core();
    tx_kernel_enter(define_application);
}

void firmware_start_as(tx_thread &caller, const char *name, unsigned priority)
{
    static tx_semaphore started{.name = "started"};
    startup.when_started = [] { tx_semaphore_put(started); };
    prepare_core();
    tx_kernel_enter_as(caller, name, priority, define_application);
    tx_semaphore_get(started, TX_WAIT_FOREVER);
    SysWaitForInit();
}

void SysShutdownHardware()
{
    LOG_LINE(log_id, LOG_ERR, "%s shutting down...\n", "SysShutdownHardware");
    engine_shutdown();
    usb_dev_stop();
    net_iface_shutdown();
    timer_disable_all();
    LOG_LINE(log_id, LOG_ERR, "%s h/w down.\n*\n*\n*\n\n", "SysShutdownHardware");
}

void SysShutdown()
{
    sys_job_mgr_cancel_all();
    plat_shutdown();
    nvram_shutdown();
    SysShutdownHardware();
}
