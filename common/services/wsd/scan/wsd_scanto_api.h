// wsd_scanto_api.h: the computers that can be chosen at the printer as the place where a scan goes.
//
// A computer that subscribes to "ScanAvailableEvent" names its destinations. They are known until
// its subscription ends. Who starts a scan to one of them has the printer send the event; the
// computer then asks for the scan as any client does, and says which event it answers.
//
// Any thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/network/web_services/web_service.h"

// Hosts and services (their destinations) are known by handles, which are never 0.
using wsd_handle = std::uint32_t;

struct wsd_scan_dest_t {
    wsd_handle service, host;
    std::string scan_dest;       // its name for the user, such as "Scan to PC7"
    std::string client_context;  // what it is for the computer
    std::string address;         // where events go
    std::string subscrip_id;
};

struct wsd_scanto_host_t {
    wsd_handle host;
    std::string ip_addr;
};

// In the order of their names.
std::vector<wsd_scan_dest_t> wsd_scanto_list_destinations();
std::optional<wsd_scan_dest_t> wsd_scanto_find_destination(wsd_handle service);
// Newest first.
std::vector<wsd_scanto_host_t> wsd_scanto_list_hosts();

// What the name of a destination says after "to ". Empty when none says it, and for an unknown
// host.
std::string wsd_scanto_get_host_name(wsd_handle host);

// --- following the list

enum class wsd_browse : std::uint8_t {
    removed = 1,
    added = 4,
    added_last = 6,  // the last one of those that were there at the start
};
using wsd_browse_callback = void (*)(wsd_handle handle, wsd_browse operation, const char *context);

// Report the hosts, or a host's services, that are there, and from then on every change. The
// callback gets their handles; it must not wait, nor call this module. Return the browse's handle,
// or 0 for an unknown host. The context isn't copied.
wsd_handle wsd_scanto_host_browse_start(wsd_browse_callback callback, const char *context);
wsd_handle wsd_scanto_service_browse_start(wsd_handle host, wsd_browse_callback callback,
                                           const char *context);
// 0, or -1: there is no such browse.
int wsd_scanto_browse_stop(wsd_handle browse);

// --- scanning

enum class wsd_scanto_status : std::uint8_t { completed, cancelled, timed_out, aborted };
// Such as "timed out".
const char *wsd_scanto_status_text(wsd_scanto_status status);
using wsd_scanto_callback = void (*)(std::uint32_t job_id, wsd_scanto_status status);

// Asks the computer to fetch a scan, and waits until it does, for 10 s at most. `done` is called at
// the job's end. Returns the job's id, or 0: the computer didn't answer, or there is none with that
// handle, or another such scan runs.
std::uint32_t wsd_scanto_start_scan(wsd_handle service, wsd_scanto_callback done);

// Return 0, or -1: there is no such job, or it has ended.
int wsd_scanto_cancel_job(std::uint32_t job_id);
int wsd_scanto_cancel_current();

// --- for the scan service

// What its web_service calls when a subscription begins and ends.
void wsd_scanto_subscribe(const event_subscription &subscription, const xml_element_t &request,
                          xml_writer &answer);
void wsd_scanto_unsubscribe(const event_subscription &subscription);

// Whether the newest event has this identifier.
bool wsd_scanto_is_current(std::string_view scan_identifier);
// A computer has asked for the scan that this event offered.
void wsd_scanto_take_job(std::string_view scan_identifier, std::uint32_t job_id);
// Any job has ended.
void wsd_scanto_scan_done(wsd_scanto_status status, std::uint32_t job_id);
