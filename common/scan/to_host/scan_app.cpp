/*
 * Runs the thread that serves scanning hosts, and links it to the panel. The thread takes turns
 * between its mailbox and the host's requests. The panel reads the last event and the
 * sheet-turning flag from the same shared struct. Its answers come back through the mailbox,
 * except a cancel, which goes straight to the system job manager. ScanAppInit() creates the queue
 * before it registers it with the router and starts the thread.
 */
#include "common/scan/to_host/scan_app.h"

#include "common/base/debug/assert.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/scan/to_host/host_session.h"
#include "common/scan/to_host/push_scan.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/router/message_queue.h"

namespace {

constexpr std::uint32_t queue_depth = 20;

// Requests come at scan ports alone, image-quality files at any.
constexpr connmgr_parser_reg_t parsers[] = {
    // module, first bytes and their number, name, type of pipe
    {SCANPARSEID, scan_wire_request_start.data(), scan_wire_request_start.size(), "scan", e_Scan},
    {SCANPARSEID, scan_wire_siq_start.data(), scan_wire_siq_start.size(), "scan", e_Scan},
    {SCANPARSEID, scan_wire_siq_start.data(), scan_wire_siq_start.size(), "scan", e_Print},
};

struct {
    message_queue<queue_depth> mailbox;
    tx_thread thread;

    Subject_t subject;
    scanapp_event event = SCANAPP_NULL;
    bool turns_sheets = false;
} app;

Subject_t *scanapp_subject()
{
    return subject_init_once(&app.subject, SCANAPP_OBSERVER_ID);
}

void scanapp_task(std::uintptr_t)
{
    SysWaitForInit();
    auto *session = new host_session;
    for (;;) {
        MESSAGE message;
        // Nothing tells when a host's request has come, so each tick looks for it.
        if (tx_queue_receive(app.mailbox.queue, &message,
                             session->listens() ? 1 : TX_WAIT_FOREVER) == TX_SUCCESS)
            session->take(message);
        // Runs after a message as well as after a timeout, so a busy mailbox doesn't keep the host
        // waiting.
        session->serve_host();
    }
}

}  // namespace

// --- for the panel

void scanapp_attach_observer(Observer_t *observer)
{
    subject_attach(scanapp_subject(), observer);
}

scanapp_event scanapp_get_event()
{
    return app.event;
}

bool scanapp_get_duplex_scan()
{
    return app.turns_sheets;
}

void scanapp_set_duplex_scan(bool turns_sheets)
{
    app.turns_sheets = turns_sheets;
}

void scanapp_log_event(scanapp_event event)
{
    // Stored before the observers are called, since they fetch it with scanapp_get_event().
    app.event = event;
    subject_notify(scanapp_subject());
}

void scanapp_user_feedback(scanapp_answer answer)
{
    // Cleared in the caller's thread, before the message is sent, so the session finds the flag
    // down when it takes the answer.
    if (answer != scanapp_next_page)
        scanapp_clear_push_multipage();
    if (answer == scanapp_cancel) {
        scanapp_log_event(SCANAPP_HOST_CANCEL);
        sjm_cancel_job(resource_scan_to_host, SCANPARSEID);
        return;
    }
    MESSAGE message{.msgType = MSG_SCAN_MERGE_INPUT, .param1 = answer};
    router_send_msg(SCANPARSEID, &message);
}

// --- the module

void ScanAppInit()
{
    for (const connmgr_parser_reg_t &parser : parsers)
        DBG_ASSERT(connmgr_register_parser(&parser) == 0);
    app.mailbox.create("/scanapp");
    router_register_queue(SCANPARSEID, &app.mailbox.queue);
    rm_register_resource(resource_scan_to_host, SCANPARSEID);
    threads_start(app.thread, "Scan App", scanapp_task, {.priority = 16});
}
