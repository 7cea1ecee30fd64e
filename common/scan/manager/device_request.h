// device_request.h: requests to the scanner's mechanism from any thread, which the scan task
// carries out between scans.
//
// Who asks learns the outcome from the scan manager's observers: SCANMAN_DEV_REQUEST_SUCCESS, _FAIL
// or _REFUSE, with the request's id. None comes from a scanner that failed to start.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

// Asks for a scan_mech_request (scanmech.h); `arg` and `ptr` are its size and buffer. The buffer
// stays the caller's, and valid until the outcome is known. SCANERR_NO_ENTRY: 12 requests are under
// way.
SCANERR scanman_dev_request(int request, int arg, void *ptr, std::uint32_t &id);

// --- for the scan manager and the scan task

constexpr std::uint32_t SCANMAN_IOCTL_REQUEST_COOKIE = 0x6849EE38;

// A request on its way through scan manager and scan task.
struct smirb {
    std::uint32_t cookie;  // 0: free
    std::uint32_t id;
    int request;
    int arg;
    void *ptr;
    SCANERR result;
};

// Halts on what is no request under way.
void scanman_smirb_validate(const smirb *request);
// Ends the request, and clears the pointer.
void scanman_smirb_release(smirb *&request);
