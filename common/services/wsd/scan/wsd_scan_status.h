// wsd_scan_status.h: what scanning over Web Services on Devices is doing, for whoever follows it,
// such as the panel.
//
// Observers may attach before the service starts. They are called in the service's threads, and
// must not wait.
#pragma once

#include "common/base/observer/observer.h"

constexpr std::uint32_t WSDSCAN_OBSERVER_ID = 0x5753445F;  // "WSD_"

enum wsd_scan_status : std::uint8_t {
    WSDSCAN_NULL = 30,  // not started yet
    WSDSCAN_IDLE = 31,
    WSDSCAN_SCAN_RUNNING = 32,
    WSDSCAN_SCAN_COMPLETE = 33,
    // These two are never reported: a cancelled scan is complete as soon as the scanner has
    // stopped.
    WSDSCAN_HOST_CANCEL = 34,
    WSDSCAN_DEVICE_CANCEL = 35,

    WSDSCAN_COMMUNICATION_ERR = 36,  // the client doesn't fetch its pages
    WSDSCAN_ADF_PAPER_OUT = 37,
};

void wsd_scan_attach_observer(Observer_t *observer);
void wsd_scan_detach_observer(Observer_t *observer);
wsd_scan_status wsd_scan_get_status(const Subject_t *subject);

// Notes the new status, and calls the observers before it returns. Only the service calls it.
void wsd_scan_status_notify(wsd_scan_status status);
