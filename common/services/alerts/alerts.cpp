#include "common/services/alerts/alerts.h"

#include <atomic>
#include <tuple>

#include "common/base/debug/dbg.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/email/email.h"
#include "common/network/email/email_cmd.h"
#include "common/network/email/smtp_settings.h"
#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "common/network/threads/net_thread.h"
#include "common/pages/status/print_status.h"
#include "common/services/alerts/test_mail.h"
#include "common/settings/oid/oid_names.h"

namespace {

constexpr std::uint32_t network_poll_ticks = TX_TICKS_PER_SECOND;

// --- the kinds of alert

enum alert_kind : std::uint8_t { toner_low, toner_end, paper_empty, paper_jam, alert_kinds };
constexpr std::uint32_t test_mail = alert_kinds;  // in the queue, beside the kinds

constexpr struct {
    const char *name;
    std::uint8_t net_smtp_vars::*is_wanted;
    std::uint32_t pause_ticks;  // before the next alert of this kind
} kinds[alert_kinds] = {
    {"Toner Low", &net_smtp_vars::alert_toner_low, 800},
    {"Toner life end", &net_smtp_vars::alert_toner_end, 500},
    {"Paper Empty", &net_smtp_vars::alert_paper_empty, 500},
    {"Paper Jam", &net_smtp_vars::alert_paper_jam, 500},
};

// The end of the range of jams that cause "Paper Jam". This engine reports none with this number.
constexpr std::uint32_t last_jam_with_alert = 0xE6100D48;

constexpr struct {
    std::uint32_t first, last;  // a range of status words
    alert_kind kind;
} causes[] = {
    {status_toner_low, status_toner_low, toner_low},
    {status_cartridge_life_end, status_cartridge_life_end, toner_end},
    {status_paper_out, status_paper_out, paper_empty},
    {status_jam_at_feed, status_jam_at_feed, paper_empty},  // no sheet came out of the tray
    {status_jam_at_exit, last_jam_with_alert, paper_jam},
};

constexpr char alert_text[] =
    "You may receive this message when printer error has occurred.\r\n"
    "This information may help:\r\n"
    "Host Name: %s\r\n"
    "Host Location: %s\r\n"
    "Administrator Name: %s\r\n"
    "IP Address: %s\r\n"
    "Serial Number : %s\r\n"
    "System Error:  %s.\r\n"
    "If you do not want to receive this kind of e-mail, please visit the %s address and disable "
    "the E-mail Notification.\r\n"
    "Thanks for using.\r\n"
    "*********************************\r\n"
    "%s Printer\r\n"
    "*********************************\r\n";

struct {
    tx_thread thread;
    net_queue<std::uint32_t, 2> queue;  // kinds of alert, or test_mail
    Observer_t observer;
    std::uint32_t last_alert[alert_kinds] = {};  // when, in ticks; 0: never
    bool is_testing = false;
    int test_result = 0;
    // The newest test mail. It needs no lock: the kernel switches threads only in its own calls and
    // at the hardware, and copying a message uses neither.
    email_message test;
    std::atomic<bool> is_test_outdated = false;
} alerts;

// --- in the thread that changes the print status

void print_status_updater(Observer_t *, Subject_t *subject)
{
    std::uint32_t status = pec_get_printstatus(subject);
    for (auto [first, last, kind] : causes) {
        if (status < first || status > last)
            continue;
        const std::uint32_t now = tx_time_get();
        std::uint32_t &last_alert = alerts.last_alert[kind];
        if (last_alert != 0 && now - last_alert < kinds[kind].pause_ticks)
            return;
        last_alert = now;
        alerts.queue.send(kind);  // dropped while two mails wait
    }
}

// --- in the thread "EMAIL Start Send"

int send_mail(const email_message &message)
{
    const char *recipient = message.to[0].c_str();
    EMAIL_LOG(LOG_INFO, "  Send email to %s from %s\n", recipient, message.from.c_str());
    email_session_t mail;
    mail.send(message);
    int result = mail.close();
    if (result == 0)
        EMAIL_LOG(LOG_NOTICE, "Email message sent to (%s)\n", recipient);
    else
        EMAIL_LOG(LOG_ERR, "email failed to send to (%s): %s (%d)\n", recipient,
                  email_result_text(result), result);
    return result;
}

auto account_of(const email_message &message)
{
    return std::tie(message.server, message.port, message.username, message.password);
}

std::string alert_body(const char *error)
{
    std::string address = oid_text(OID_NETWORK_IPV4_ADDRESS);
    char text[1024];
    dbg_snprintf(text, sizeof text, alert_text, oid_text(OID_NETWORK_HOST_NAME).c_str(),
                 oid_text(OID_PRINT_CONSUMER_POSITION).c_str(),
                 oid_text(OID_PRINT_CONTACT_INFO).c_str(), address.c_str(),
                 oid_text(OID_PLATFORM_PRODUCT_SERIAL_NUM).c_str(), error, address.c_str(),
                 oid_text(OID_PLATFORM_PRINT_NAME_STRING).c_str());
    return text;
}

void email_send_alert(alert_kind kind)
{
    const char *name = kinds[kind].name;
    net_smtp_vars settings = net_smtp_get_vars();
    if (!(settings.*kinds[kind].is_wanted)) {
        EMAIL_LOG(LOG_INFO, "  Alert type is disabled for %s\n", name);
        return;
    }
    EMAIL_LOG(LOG_INFO, "  About to send alert email for %s\n", name);
    email_message message = email_from_settings();
    message.subject = oid_text(OID_PLATFORM_PRINT_NAME_STRING) + ' ' + name;
    message.body = alert_body(name);
    EMAIL_LOG(LOG_DEBUG, "  ===>body: %s\n", message.body.c_str());
    for (int i = 0; i < net_smtp_alert_addresses; ++i) {
        if (!settings.alert_address_enabled[i])
            continue;
        message.to = {settings.alert_address[i]};
        send_mail(message);
    }
}

bool email_network_ready()
{
    bool has_address = false;
    net_iface_get_ipv4_configured(net_iface_main_index(), &has_address);
    return has_address;
}

void email_main(std::uintptr_t)
{
    SysWaitForInit();
    while (!email_network_ready())
        tx_thread_sleep(network_poll_ticks);
    for (;;) {
        std::uint32_t kind = alerts.queue.receive();
        if (kind != test_mail) {
            email_send_alert(static_cast<alert_kind>(kind));
            continue;
        }
        EMAIL_LOG(LOG_INFO, "Start sending email for test\n");
        do {
            alerts.is_test_outdated = false;
            email_message message = alerts.test;
            message.is_cancelled = &alerts.is_test_outdated;
            alerts.test_result = send_mail(message);
        } while (alerts.is_test_outdated);
        alerts.is_testing = false;
        EMAIL_LOG(LOG_INFO, "End sending email for test\n");
    }
}

}  // namespace

bool email_get_testing()
{
    return alerts.is_testing;
}

int email_get_test_result()
{
    return alerts.test_result;
}

bool email_was_tested(const email_message &message)
{
    return account_of(message) == account_of(alerts.test);
}

bool email_post_test_mail(const email_message &message)
{
    if (alerts.is_testing && email_was_tested(message))
        return true;
    alerts.test = message;
    if (alerts.is_testing) {
        alerts.is_test_outdated = true;
        return true;
    }
    alerts.is_testing = true;  // first, since the mail may have failed when send() returns
    if (alerts.queue.send(test_mail) == TX_SUCCESS)
        return true;
    alerts.test = {};
    alerts.is_testing = false;
    return false;
}

void email_init()
{
    email_cmd_register();
    email_test_mail_init();
    net_check_created("email", "queue", alerts.queue.create("netSendEmail"));
    net_check_created(
        "email", "thread",
        threads_start(alerts.thread, "EMAIL Start Send", email_main, {.stack_size = 81920}));
    alerts.observer = {.update = print_status_updater,
                       .subject_observer_oid_key = PrintJobMgr_PrintStatus_ID};
    pec_attachobserver_printstatus(&alerts.observer);
}
