/*
 * Runs the thread that turns requests into printed reports. The shell command, the host's ACL
 * command and other code all go through ipage_print_request(), which queues a message and doesn't
 * wait. The thread serves one message at a time: it picks the language by the printer's country,
 * waits until the collector is free and memory suffices, and then has the page built. The
 * interpreter reads the result later, on its own.
 */
#include "common/print/reports/internal_page.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/base/text/str.h"
#include "common/base/threads/threads.h"
#include "common/print/reports/collector.h"
#include "common/print/reports/menu/menu_report.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/wifi_wizard.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/text.h"
#include "common/system/pipes/acl.h"
#include "common/system/platform/platform.h"
#include "common/system/router/message_queue.h"
#include "common/system/router/router.h"

namespace {

// Requests that can wait while the thread is busy with another. Beyond that, senders get an error.
constexpr std::uint32_t queue_length = 10;
constexpr std::uint32_t retry_ticks = 10;

struct {
    tx_thread thread;
    message_queue<queue_length> mailbox;
} service;

// --- languages

struct country_language {
    std::uint8_t country_code;  // a plat_country
    ipage_language language;
    const char *name;
};
constexpr country_language languages[] = {
    {country_china, ipage_chinese, "simple Chinese"},
    {country_france, ipage_french, "French"},
    {country_germany, ipage_german, "German"},
    {country_italy, ipage_italian, "Italian"},
    {country_japan, ipage_japanese, "Japanese"},
    {country_russia, ipage_russian, "Russian"},
    {country_spain, ipage_spanish, "Spanish"},
    {country_taiwan, ipage_traditional_chinese, "Traditional Chinese"},
    {country_turkey, ipage_turkish, "Turkey"},
};

// Returns a copy, so a country without an entry can get an English one made up on the spot, with
// its own code.
country_language language_of(std::uint8_t country_code)
{
    const auto *found = std::ranges::find(languages, country_code, &country_language::country_code);
    return found != std::end(languages) ? *found
                                        : country_language{country_code, ipage_english, "English"};
}

// --- the thread

// The report before may wait for paper, and print jobs may hold the memory.
void wait_until_possible(mlimiter_t *limiter)
{
    // There is no time limit: without paper the thread may stay here, and later requests pile up
    // in the queue. The largest block counts, not the sum of free memory, because the buffer is a
    // single allocation. The limiter is recomputed after each sleep, so that the next test sees
    // what others have freed.
    while (ipage_is_busy() || mlimiter_largest_block(limiter) < ipage_buffer_size) {
        tx_thread_sleep(retry_ticks);
        mlimiter_recompute(limiter);
    }
}

void serve_request(std::uint32_t page_type)
{
    std::uint16_t product_id;
    std::uint8_t country_code;
    plat_get_usb_pid(&product_id);
    plat_get_oem_country_code(&country_code);
    ipage_log("Internal Page:pid = 0x%04x,country code = %2d,type = %d\n", product_id, country_code,
              page_type);
    country_language chosen = language_of(country_code);
    ipage_log("Internal Page:set language = %s\n", chosen.name);

    // For a job that was collected, the limiter is stopped when its last byte has been read.
    mlimiter_t *limiter = mlimiter_by_name("ipage_print");
    // Started before the wait, which measures this limiter.
    mlimiter_start(limiter);
    wait_until_possible(limiter);
    // Stops the limiter only when no job was collected. A collected job still has its buffer, and
    // ipage_read_page_data() stops the limiter after freeing that.
    if (ipage_collect_page(static_cast<std::uint8_t>(page_type), product_id, chosen.language) !=
        ipage_collected)
        mlimiter_stop(limiter);

    // At the end of the cartridge's life the engine prints reports only, and looks for one now.
    const MESSAGE done{.msgType = MSG_IPAGE_DONE};
    // Sent whatever the result was, so a report that failed is announced as done as well.
    router_send_msg(ENGINEID, &done);
}

void internal_page_thread(std::uintptr_t)
{
    // Requests that arrive during start-up stay in the queue until the rest of the system is
    // ready.
    SysWaitForInit();
    for (;;) {
        MESSAGE message = service.mailbox.receive();
        if (message.msgType == MSG_INTERNAL_PAGE)
            serve_request(message.param1);
    }
}

// --- who asks for pages

bool is_known(std::uint32_t page_type)
{
    // ipage_no_page lies outside the builders' table, yet is a valid request for an empty job.
    return page_type == ipage_no_page || ipage_has_builder(page_type);
}

int ipage_config_cmd(int, char **)
{
    return ipage_print_request(ipage_information) == 0 ? CMD_OK : CMD_ERROR;
}

int ipage_print_cmd(int argc, char **argv)
{
    std::uint32_t page_type;
    // The type is checked while it still has 32 bits. After the cast below, 257 would pass for 1.
    if (argc != 2 || str_to_u32(argv[1], &page_type) != 0 || !is_known(page_type))
        return CMD_USAGE_ERROR;
    return ipage_print_request(static_cast<std::uint8_t>(page_type)) == 0 ? CMD_OK : CMD_ERROR;
}

void internal_page_register_cmds()
{
    // The numbers in the help text are passed on as they are typed, so they must agree with
    // ipage_type_t.
    static constexpr cmd_definition commands[] = {
        {"ipage", "Internal Pages", nullptr, nullptr, nullptr},
        {"ipage config", "print config page", "", "", ipage_config_cmd},
        {"ipage print", "print page", "<type>",
         "0 demo, 1 printer information, 2 Wi-Fi networks, 3 network configuration,\n"
         "4 network services, 5 Wi-Fi wizard, 6 Wi-Fi configuration, 7 menu structure,\n"
         "8 menu settings, 9 system settings, 10 contacts,\n"
         "11 e-mail addresses, 12 mail groups, 13 FTP servers, 14 to 21 fax reports",
         ipage_print_cmd},
    };
    cmd_register_all(commands);
}

// A host that asks for any other type gets the demo page.
constexpr ipage_type_t types_for_hosts[] = {
    ipage_information,
    ipage_wifi_list,
    ipage_network_configuration,
    ipage_wifi_configuration,
    ipage_menu_structure,
    ipage_menu_settings,
    ipage_system_settings,
    ipage_contacts,
    ipage_ftp_list,
    ipage_no_page,
};

int print_for_host(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    // The type is the first two bytes of the parameters, high byte first: 00 07 asks for the menu
    // structure.
    std::uint16_t asked = byte_reader{byte_span{block + acl_parameters_offset, 2}}.be16();
    ipage_log("ACL:pc driver require printing internal pagetype = %d\n", asked);
    // Type 4, the network services, isn't in the list, so a host that asks for it gets type 0, the
    // demo page.
    const ipage_type_t *found = std::ranges::find(types_for_hosts, asked);
    ipage_type_t page_type = found != std::end(types_for_hosts) ? *found : ipage_demo;
    bool is_sent = ipage_print_request(page_type) == 0;
    // Tells the host whether the request was queued and the type has a builder, not whether
    // anything was printed. A full queue gives a failure.
    acl_send_status(pipe, acl_report_page, is_sent && is_known(page_type));
    return 0;
}

}  // namespace

int ipage_print_request(std::uint8_t page_type)
{
    const MESSAGE request{.msgType = MSG_INTERNAL_PAGE, .param1 = page_type};
    // Doesn't block, so a full queue can't hold up the caller, such as the code that serves a
    // host.
    return router_send_msg_nowait(IPAGEID, &request);
}

void internal_page_init()
{
    ipage_register_pages();
    ipage_set_builder(ipage_menu_structure, content_menu_struct_page);
    internal_page_register_cmds();
    ipage_wifi_wizard_init();
    acl_register_cmd(acl_report_page, print_for_host, 0, acl_harmless);

    // The queue must exist before the router can deliver to it, and before the thread starts to
    // receive from it.
    tx_status status = service.mailbox.create("Internal Pages Queue");
    DBG_ASSERT_TEXT("tx_status == TX_SUCCESS", status == TX_SUCCESS);
    router_register_queue(IPAGEID, &service.mailbox.queue);
    status = threads_start(service.thread, "internal_page", internal_page_thread,
                           {.stack_size = 16384, .priority = 20});
    DBG_ASSERT_TEXT("tx_status == TX_SUCCESS", status == TX_SUCCESS);
}
