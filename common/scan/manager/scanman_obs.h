// scanman_obs.h: what the scanner is doing: panel, network services and others follow it here.
//
// An observer's callback runs in the publisher's thread, mostly the scan manager's. It reads the
// status, and publishes none itself.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"

// The value is 1 where nothing else is said. Nothing publishes SCANMAN_ADF_PAPER_NOPICK,
// SCANMAN_SCAN_NEXT_PAGE, and what begins with SCANMAN_MEMORY or SCANMAN_COMMUNICATION. Only
// scanman_report_motor_current_abnormal() publishes SCANMAN_INTERNAL_ERR_15 and _16, and nobody
// calls it.
enum scanman_status : std::uint8_t {
    SCANMAN_NULL = 0,
    SCANMAN_IDLE = 1,
    SCANMAN_SCAN_START = 2,  // a job has the scanner
    SCANMAN_SCAN_RUNNING = 3,
    SCANMAN_SCAN_CALIBRATION_RUNNING = 4,
    SCANMAN_SCAN_CALIBRATION_COMPLETE = 5,
    SCANMAN_SCAN_COMPLETE = 6,
    SCANMAN_SCAN_CANCEL = 7,
    SCANMAN_SCAN_OFFLINE = 8,
    SCANMAN_INITIALIZING = 10,
    SCANMAN_INITIALIZED = 11,
    SCANMAN_ADF_PAPER_PRESENT = 20,  // 1 or 0
    SCANMAN_ADF_PAPER_JAM = 21,
    SCANMAN_ADF_PAPER_NOPICK = 22,
    SCANMAN_SCAN_NEXT_PAGE = 23,
    SCANMAN_ADF_PAPER_OUT = 24,   // no sheet was picked
    SCANMAN_ADF_COVER_OPEN = 25,  // 1 open, 0 closed
    SCANMAN_MEMORY_LOW = 30,
    SCANMAN_MEMORY_FULL = 31,
    SCANMAN_COMMUNICATION_ERR_21 = 40,
    SCANMAN_COMMUNICATION_ERR_22 = 41,
    SCANMAN_COMMUNICATION_ERR_23 = 42,
    SCANMAN_COMMUNICATION_ERR_24 = 43,
    SCANMAN_COMMUNICATION_ERR_25 = 44,
    SCANMAN_COMMUNICATION_ERR_26 = 45,
    SCANMAN_COMMUNICATION_ERR_27 = 46,
    SCANMAN_INTERNAL_ERR_11 = 47,       // the first calibration failed
    SCANMAN_INTERNAL_ERR_12 = 48,       // a motor doesn't move
    SCANMAN_INTERNAL_ERR_13 = 49,       // the carriage doesn't find home
    SCANMAN_INTERNAL_ERR_14 = 50,       // too many bad pixels
    SCANMAN_INTERNAL_ERR_15 = 51,       // the current of the flatbed's motor is wrong
    SCANMAN_INTERNAL_ERR_16 = 52,       // the current of the feeder's motor is wrong
    SCANMAN_DEV_REQUEST_SUCCESS = 100,  // these three: the request's id
    SCANMAN_DEV_REQUEST_REFUSE = 101,
    SCANMAN_DEV_REQUEST_FAIL = 102,
};

constexpr std::uint32_t SCANMAN_OBSERVER_ID = 0x736D616E;  // "sman"

struct scanman_obs_status {
    scanman_status status;
    std::int32_t value;
};

// Observers may attach before the scanner starts.
void scanman_obs_attach(Observer_t *observer);
// Returns whether it was attached.
bool scanman_obs_detach(Observer_t *observer);

void scanman_obs_set_status(scanman_status status, std::int32_t value = 1);
// The newest one.
scanman_obs_status scanmanobs_get_status();

// Writes each status to the scan log from now on. Returns 0.
int scanman_obs_register_log_observer();
