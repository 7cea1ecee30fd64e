// scantofile_obs.h: how far a scan to e-mail or FTP has come. Its module publishes that here.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"

enum scantofile_status : std::uint8_t {
    SCANTOFILE_NULL = 0,             // the module hasn't started
    SCANTOFILE_IDLE = 1,             // it has, and no job came yet
    SCANTOFILE_CANCEL = 7,           // nothing publishes it
    SCANTOFILE_FILE_ABORTED = 61,    // no file could be made for a page
    SCANTOFILE_PASSWORD_ERROR = 62,  // the server refuses the user or the password
    SCANTOFILE_FILE_OVERSIZE = 63,   // a page is too long for the mails that the printer may send
    SCANTOFILE_SEND_ERROR = 64,
    SCANTOFILE_SENDING = 65,  // all pages are scanned
    SCANTOFILE_SEND_COMPLETE = 66,
    SCANTOFILE_JOB_COMPLETE = 67,
    SCANTOFILE_USER_INPUT = 68,       // waits for the next page, or for the word that there is none
    SCANTOFILE_MEMORY_LOW = 69,       // also when the pages' folder is full
    SCANTOFILE_SERVER_OVERSIZE = 70,  // the server takes no mail of that length
};

constexpr std::uint32_t SCANTOFILE_OBSERVER_ID = 0x9393919E;

// Callbacks run in the thread that scans to a file.
void scantofile_obs_attach(Observer_t *observer);
void scantofile_obs_set_status(scantofile_status status);
scantofile_status scantofile_obs_get_status();
