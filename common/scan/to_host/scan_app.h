// scan_app.h: scan to a computer: a program there takes the scanner, sends its settings and gets
// the pages, over USB or the network. One computer scans at a time.
//
// scan_wire.h has the protocol, host_session.h the stages of a session.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"

// --- for the panel: how far a scan has come

enum scanapp_event : std::uint8_t {
    SCANAPP_NULL = 0,  // nothing has happened since power-on
    SCANAPP_IDLE = 1,
    SCANAPP_SCAN_START = 2,
    SCANAPP_SCAN_RUNNING = 3,
    SCANAPP_SCAN_COMPLETE = 4,
    SCANAPP_HOST_CANCEL = 5,  // by the host, or by the user with scanapp_cancel
    SCANAPP_DEVICE_CANCEL = 6,
    SCANAPP_SCAN_OFFLINE = 8,
    SCANAPP_WAITING_FOR_USER_INPUT = 9,  // between two pages; see scanapp_user_feedback()
    SCANAPP_NO_PAPER = 10,
    SCANAPP_COMMUNICATION_ERR = 11,  // the host has gone, or its settings fit no scan
    SCANAPP_EVENT_ADF_COVER_OPEN = 12,
};

constexpr std::uint32_t SCANAPP_OBSERVER_ID = 0x7363616E;

// Callbacks run in the thread that serves the computer, or in that of a cancel.
void scanapp_attach_observer(Observer_t *observer);
scanapp_event scanapp_get_event();
// While the scan waits for the user: whether he shall turn the sheets, and put them into the feeder
// again.
bool scanapp_get_duplex_scan();

enum scanapp_answer : std::uint8_t {
    scanapp_next_page = 0,
    scanapp_finish = 1,
    scanapp_cancel = 2,
    scanapp_not_yet = 3,  // the user is still turning the sheets
};

// Any thread. Without a question, scanapp_next_page has no effect, and scanapp_finish makes the
// page that is being scanned the last one of a push scan.
void scanapp_user_feedback(scanapp_answer answer);

// --- for the part that serves the computer

// Publishes the event to the observers.
void scanapp_log_event(scanapp_event event);
void scanapp_set_duplex_scan(bool turns_sheets);

// Starts the module, once the system job manager and the connection manager have started.
void ScanAppInit();
