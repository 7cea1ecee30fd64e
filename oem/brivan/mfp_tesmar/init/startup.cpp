#include "oem/brivan/mfp_tesmar/init/startup.h"

#include <cstddef>
#include <cstdint>

#include "common/base/debug/assert.h"
#include "common/base/debug/cpp_support.h"
#include "common/base/debug/exceptions.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/startup/start_table.h"
#include "common/base/threads/posix_ostools.h"
#include "common/base/version/version.h"
#include "common/copy/start.h"
#include "common/devices/bootspi/bootspi.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/jpeg/session/jpeg_session.h"
#include "common/devices/start.h"
#include "common/devices/timer/timer.h"
#include "common/devices/usb/usb_device.h"
#include "common/devices/usb_host/usb_host_app.h"
#include "common/files/archives/z_decompress_archive.h"
#include "common/files/romfiles/romfiles.h"
#include "common/files/ufs/ufs.h"
#include "common/imaging/start.h"
#include "common/network/http_console/dbghttp.h"
#include "common/network/interface/net_iface.h"
#include "common/network/sockets/udp_service.h"
#include "common/network/start.h"
#include "common/network/wifi/arvo2100/control/control.h"
#include "common/network/wifi/w5j2/card/card.h"
#include "common/panel/start.h"
#include "common/print/engine/engine.h"
#include "common/print/parsers/pjl/pjl_parser.h"
#include "common/print/reports/pipe/internal_page_pipe.h"
#include "common/print/start.h"
#include "common/print/toner/cartridge_chip.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/start.h"
#include "common/services/start.h"
#include "common/settings/addresses/addresses.h"
#include "common/settings/nvram/nvram.h"
#include "common/settings/oid/oid.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/acl.h"
#include "common/system/platform/platform.h"
#include "common/system/statistics/statistics.h"
#include "common/system/utils/utils.h"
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
constexpr std::uint32_t boot_loader_word = 0xFF200038;  // ACL's build information shows it
constexpr std::uint32_t init_stack_size = 5120;
constexpr char wifi_driver_version[] = "2013_threadx_arvo2100--v0.18";

struct {
    std::byte *heap_start = nullptr;
    std::uint32_t heap_size = 0;
    bool keeps_settings = false;
    void (*when_started)() = nullptr;
} startup;

void print_banner()
{
    static constexpr char line[] = "=======================================================\n";
    dbg_printf(line);
    dbg_printf("%s\n", wifi_driver_version);
    dbg_printf("FW Rev: %s %s,T:%d\n", fw_version_string, fw_build_string, tx_time_get());
    dbg_printf("freeMemoryStart=0x%08x, size=%d\n", bus_address(startup.heap_start),
               startup.heap_size);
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

void use_fitted_links()
{
    net_link_config_set_enabled(plat_net_supported() != 0, plat_wifi_supported() != 0);
}

template <void (*...starts)()>
constexpr void (*own_entries[])() = {starts...};

// The product's own entries, which stand between the groups of the other folders.
template <void (*...starts)()>
constexpr start_table own = own_entries<starts...>;

void start_boot_flash()
{
    InitBootSpiAPI();
}

void tell_scanner_of_feeder()
{
    scanplat_set_has_adf(plat_adf_supported() != 0);
}

void start_usb_ports()
{
    usb_device_init();
    arvo_wifi_register();
    w5j2_card_register();
    usb_host_app_init();
}

enum start_condition : bool { always, if_settings_are_kept };

// All services in the order of their start. In each group's table, a comment says which entry needs
// another.
constexpr struct {
    const start_table *services;
    start_condition condition;
} groups[] = {
    {&console_services, always},
    {&own<print_banner>, always},
    {&driver_services, always},
    // The settings lie in the EEPROM and in the boot flash. consumable_init() only opens the toner
    // cartridge's chip.
    {&own<consumable_init, eeprom_init, start_boot_flash, start_nvram, romfiles_init>, always},
    {&own<jpegdrvr_init>, always},
    {&print_command_services, always},
    {&platform_services, always},
    {&own<tell_scanner_of_feeder>, always},
    {&engine_device_services, if_settings_are_kept},
    {&scan_services, if_settings_are_kept},
    {&print_services, if_settings_are_kept},
    {&copy_services, if_settings_are_kept},
    // The parsers come before the port, whose host may be sending already.
    {&own<pjl_parser_init, jux_parser_init, start_usb_ports>, always},
    {&own<report_missing_nvram>, always},
    // Before all that register a value.
    {&own<oid_controller_init, platform_oids_init, addresses_init>, if_settings_are_kept},
    {&own<use_fitted_links>, if_settings_are_kept},
    {&network_interface_services, if_settings_are_kept},
    {&discovery_services, if_settings_are_kept},
    {&network_server_services, if_settings_are_kept},
    {&own<usb_channels_init, web_site_init, dbghttp_init>, if_settings_are_kept},
    {&own<fs_thread_start>, if_settings_are_kept},
    {&imaging_device_services, if_settings_are_kept},
    {&own<statistics_config_init, tick_pwr_init>, if_settings_are_kept},
    {&own<utils_init, internal_page_pipe_init, zarch_cmd_register>, if_settings_are_kept},
    {&network_job_services, if_settings_are_kept},
    {&generator_services, if_settings_are_kept},
    {&panel_services, if_settings_are_kept},
    // When all have said what the printer can do.
    {&own<plat_build_1284_device_id, plat_finish_restore>, always},
};

void *run_init_thread(void *)
{
    for (auto [services, condition] : groups)
        if (condition == always || startup.keeps_settings)
            for (auto start : *services)
                start();
    SysInitDone(0);
    if (startup.when_started)
        startup.when_started();
    return nullptr;
}

// The kernel's one call before it runs threads.
void define_application(void *first_free_memory)
{
    irq_controller_init();
    irq_attach_handler(tick_interrupt, irq_any_slot, tx_tick_interrupt, tick_interrupt);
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
    startup.heap_start = static_cast<std::byte *>(first_free_memory);
    startup.heap_size = ram_start + ram_size - reserved_top - first_free;
    mem_init_sys_heap(startup.heap_start, startup.heap_size);

    static px_thread *init_thread;
    posix_create_thread(&init_thread, run_init_thread, nullptr, "initTh", init_stack_size,
                        posix_middle_priority);
}

void prepare_core()
{
    cpp_install_terminate_handler();
    cpu_set_vectors({.irq = irq_serve_request, .fault = exc_serve_fault});
    hwconfig_read_boot_words();
    acl_set_boot_word(bus_read32(boot_loader_word));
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
    udp_services_stop();
    plat_shutdown();
    nvram_shutdown();
    SysShutdownHardware();
}
