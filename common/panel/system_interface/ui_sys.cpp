/*
 * Brings up the system interface and passes a few commands of the panel on to the rest of the
 * printer. ui_sys_init() prepares the status poster and the debug command, and leaves the rest to
 * a thread. That thread waits for its stage, has each part register its modules, and adds the
 * panel's listener at the end. Events take a shorter way than statuses: their text is put together
 * here and goes straight to the listeners.
 */
#include "common/panel/system_interface/ui_sys.h"

#include "common/base/startup/shutdown.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/posix_ostools.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/sys_status.h"
#include "common/panel/system_interface/ui_sys_cmd.h"
#include "common/panel/system_interface/ui_sys_copy.h"
#include "common/panel/system_interface/ui_sys_jobs.h"
#include "common/panel/system_interface/ui_sys_network.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/panel/system_interface/ui_sys_scan.h"
#include "common/panel/system_interface/ui_sys_wireless.h"
#include "common/print/reports/internal_page.h"
#include "common/settings/nvram/nvram.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t shutdown_ticks = 500;

bool engine_was_warm = false;

// The listener comes last. It then gets the present status of each module, and no passing ones.
void *ui_sys_level1_init(void *)
{
    sys_init_wait_stage(1);
    // Without a handler, a response to this module gives -1.
    ui_sys_status_register_module("consumables", "idle", nullptr);
    ui_sys_jobs_init();
    ui_sys_copy_init();
    ui_sys_print_init();
    ui_sys_scan_init();
    ui_sys_net_info_init();
    ui_sys_wireless_init();
    ui_sys_listener_add(ui_status_msg_listener);
    SysInitDone(1);
    return nullptr;
}

}  // namespace

void ui_sys_init()
{
    // Must come before the thread starts, since that registers modules with the poster.
    ui_sys_status_init();
    ui_sys_cmd_register();
    // Registered before the thread exists, so that its SysInitDone(1) can't come first.
    SysInitRegister(1);
    static px_thread *thread;
    posix_create_thread(&thread, ui_sys_level1_init, nullptr, "ui_sys level-1 init");
}

void ui_sys_notify_ui_of_event(const char *module, const char *event, ui_sys_data_block_t *data)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "Event notification: %s, %s\n", module, event);
    std::string text =
        std::string{"scope=module&module="} + module + "&event=" + event + ui_sys_data_fields(data);
    // The text has its own copy of the fields by now.
    ui_sys_data_free(data);
    ui_sys_listeners_send(text);
}

void ui_sys_warmup_flag_set(bool warm)
{
    engine_was_warm = warm;
}

bool ui_sys_warmup_flag_get()
{
    return engine_was_warm;
}

void ui_sys_shutdown()
{
    SysShutdown();
    tx_thread_sleep(shutdown_ticks);
}

void ui_sys_reset_settings_4()
{
    nvram_reset_all_except_platform(NVRAM_RESET_4);
}

void ui_sys_reset_settings_5()
{
    nvram_reset_all_except_platform(NVRAM_RESET_5);
}

void ui_sys_request_report_page()
{
    ipage_print_request(ipage_no_page);
}
