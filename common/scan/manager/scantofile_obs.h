// scantofile_obs.h: how far a scan to e-mail or FTP has come. Its module publishes that here.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"

enum scantofile_status : std::uint8_t {
    SCANTOFILE_NULL = 0,
    SCANTOFILE_IDLE = 1,
    SCANTOFILE_CANCEL = 7,
    SCANTOFILE_FILE_ABORTED = 61,
    SCANTOFILE_PASSWORD_ERROR = 62,
    SCANTOFILE_FILE_OVERSIZE = 63,
    SCANTOFILE_SEND_ERROR = 64,
    SCANTOFILE_SENDING = 65,
    SCANTOFILE_SEND_COMPLETE = 66,
    SCANTOFILE_JOB_COMPLETE = 67,
    SCANTOFILE_USER_INPUT = 68,
    SCANTOFILE_MEMORY_LOW = 69,
    SCANTOFILE_SERVER_OVERSIZE = 70,
};

constexpr std::uint32_t SCANTOFILE_OBSERVER_ID = 0x9393919E;

// Callbacks run in the thread that scans to a file.
void scantofile_obs_attach(Observer_t *observer);
void scantofile_obs_set_status(scantofile_status status);
scantofile_status scantofile_obs_get_status();
