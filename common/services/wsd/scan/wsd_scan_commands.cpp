#include "common/services/wsd/scan/wsd_scan_commands.h"

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/services/wsd/wsd_log.h"

namespace {

// Reads the one argument that a command has: a handle, or the id of a job.
bool read_number(int argc, char **argv, std::uint32_t &number)
{
    return argc == 2 && str_to_u32(argv[1], &number) == 0;
}

// --- scanning

void wsd_scan_cp_scan_done(std::uint32_t job_id, wsd_scanto_status status)
{
    WSD_LOG(LOG_NOTICE, "WSD-SCAN: \n\nScan from the CP has been %s, scan_id=%d status=%d\n\n",
            wsd_scanto_status_text(status), job_id, status);
}

int wsd_scan_cmd_scan(int argc, char **argv)
{
    wsd_handle service;
    if (!read_number(argc, argv, service))
        return CMD_USAGE_ERROR;
    std::uint32_t job_id = wsd_scanto_start_scan(service, wsd_scan_cp_scan_done);
    if (job_id == 0)
        cmd_printf("\nThe scanner is busy or an invalid service_handle\n");
    else
        cmd_printf("\nretCode=0, scan_id=%u: Scan from the CP has been started, please wait...\n",
                   job_id);
    return CMD_OK;
}

int wsd_scan_cmd_cancel(int argc, char **argv)
{
    std::uint32_t job_id;
    if (!read_number(argc, argv, job_id))
        return CMD_USAGE_ERROR;
    cmd_printf(wsd_scanto_cancel_job(job_id) == 0 ? "\n Scan job id=%d has been cancelled\n"
                                                  : "\nUnable to cancel scan job id=%d\n",
               job_id);
    return CMD_OK;
}

int wsd_scan_cmd_print_history(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    wsd_job_dump_all();
    return CMD_OK;
}

int wsd_scan_cmd_print_job(int argc, char **argv)
{
    std::uint32_t job_id;
    if (!read_number(argc, argv, job_id))
        return CMD_USAGE_ERROR;
    if (std::optional<wsd_job> job = wsd_find_job(wsd_protocol::scan, job_id))
        wsd_job_dump("", *job);
    else
        cmd_printf("Job ID=%d is not in the job history\n", job_id);
    return CMD_OK;
}

// --- hosts and their destinations

int wsd_scan_cmd_clients(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    std::vector<wsd_scan_dest_t> destinations = wsd_scanto_list_destinations();
    if (destinations.empty())
        cmd_printf("wscn_scan_dest_list is empty\n");
    unsigned long count = 0;
    for (const wsd_scan_dest_t &each : destinations) {
        cmd_printf("\n%4lu: Destination     =%s\n", ++count, each.scan_dest.c_str());
        cmd_printf("      Context         =%s\n", each.client_context.c_str());
        cmd_printf("      Address         =%s\n", each.address.c_str());
        cmd_printf("      SubscID         =%s\n", each.subscrip_id.c_str());
        cmd_printf("      handle          =%u\n", each.service);
    }
    return CMD_OK;
}

int wsd_scan_cmd_hosts(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    std::vector<wsd_scanto_host_t> hosts = wsd_scanto_list_hosts();
    if (hosts.empty())
        cmd_printf("Host list is empty\n");
    unsigned long count = 0;
    for (const wsd_scanto_host_t &each : hosts) {
        cmd_printf("\n%4lu: ip_addr                =%s\n", ++count, each.ip_addr.c_str());
        cmd_printf("      handle                 =%u\n", each.host);
    }
    return CMD_OK;
}

int wsd_scan_cmd_services(int argc, char **argv)
{
    wsd_handle host;
    if (!read_number(argc, argv, host))
        return CMD_USAGE_ERROR;
    if (wsd_scanto_list_hosts().empty()) {
        cmd_printf("Host list is empty\n");
        return CMD_OK;
    }
    unsigned long count = 0;
    for (const wsd_scan_dest_t &each : wsd_scanto_list_destinations()) {
        if (each.host == host)
            cmd_printf("\n%4lu: Destination                   =%s\n"
                       "      handle                        =%u\n",
                       ++count, each.scan_dest.c_str(), each.service);
    }
    return count ? CMD_OK : CMD_USAGE_ERROR;
}

int wsd_scan_cmd_get_srv_name(int argc, char **argv)
{
    wsd_handle service;
    if (!read_number(argc, argv, service))
        return CMD_USAGE_ERROR;
    if (auto destination = wsd_scanto_find_destination(service))
        cmd_printf("name: serv_name=%s\n", destination->scan_dest.c_str());
    return CMD_OK;
}

int wsd_scan_cmd_get_srv_host(int argc, char **argv)
{
    wsd_handle service;
    if (!read_number(argc, argv, service))
        return CMD_USAGE_ERROR;
    if (auto destination = wsd_scanto_find_destination(service))
        cmd_printf("host_handle=%u\n", destination->host);
    return CMD_OK;
}

int wsd_scan_cmd_get_host_name(int argc, char **argv)
{
    wsd_handle host;
    if (!read_number(argc, argv, host))
        return CMD_USAGE_ERROR;
    cmd_printf("host_name: %s\n", wsd_scanto_get_host_name(host).c_str());
    return CMD_OK;
}

int wsd_scan_cmd_get_host_addr(int argc, char **argv)
{
    wsd_handle host;
    if (!read_number(argc, argv, host))
        return CMD_USAGE_ERROR;
    for (const wsd_scanto_host_t &each : wsd_scanto_list_hosts()) {
        if (each.host == host)
            cmd_printf("host_addr: %s\n", each.ip_addr.c_str());
    }
    return CMD_OK;
}

// --- following them, in the log

unsigned browse_reports = 0;
wsd_handle host_browse = 0;  // the newest

void wsd_scan_browse_report(wsd_handle handle, wsd_browse operation, const char *context)
{
    const char *change = operation == wsd_browse::removed ? "REMOVED"
                         : operation == wsd_browse::added ? "ADDED"
                                                          : "ADDED LAST";
    WSD_LOG(LOG_NOTICE, "\n%4u: %s  handle=%d user_context=%s\n", ++browse_reports, change, handle,
            context);
}

int wsd_scan_cmd_browse_host_start(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    browse_reports = 0;
    host_browse = wsd_scanto_host_browse_start(wsd_scan_browse_report, "Browse Hosts");
    cmd_printf("browse_handle=%u\n", host_browse);
    return CMD_OK;
}

int wsd_scan_cmd_browse_host_stop(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    if (wsd_scanto_browse_stop(host_browse) != 0)
        cmd_printf("Invalid browse_handle=%X\n", host_browse);
    return CMD_OK;
}

int wsd_scan_cmd_browse_srv_start(int argc, char **argv)
{
    wsd_handle host;
    if (!read_number(argc, argv, host))
        return CMD_USAGE_ERROR;
    browse_reports = 0;
    cmd_printf("srv_browse_handle=%u\n",
               wsd_scanto_service_browse_start(host, wsd_scan_browse_report, "Browse Services"));
    return CMD_OK;
}

int wsd_scan_cmd_browse_srv_stop(int argc, char **argv)
{
    wsd_handle browse;
    if (!read_number(argc, argv, browse))
        return CMD_USAGE_ERROR;
    if (wsd_scanto_browse_stop(browse) != 0)
        cmd_printf("Invalid browse_handle=%u\n", browse);
    return CMD_OK;
}

// clang-format off
constexpr cmd_definition commands[] = {
    {"wsd_scan", nullptr, nullptr, nullptr, nullptr, cmd_harmless},
    {"wsd_scan scan", "start a scan with service handle", "<service_handle>", "Scan won't start if an existing scan is already in progress", wsd_scan_cmd_scan},
    {"wsd_scan cancel", "cancel specified scan job", "<job_id>", nullptr, wsd_scan_cmd_cancel},
    {"wsd_scan clients", "list WS-Scan clients", nullptr, nullptr, wsd_scan_cmd_clients},
    {"wsd_scan hosts", "list WS-Scan hosts", nullptr, nullptr, wsd_scan_cmd_hosts, cmd_harmless},
    {"wsd_scan services", "list host services", "<host_handle>", nullptr, wsd_scan_cmd_services, cmd_harmless},
    {"wsd_scan browse_host", nullptr, nullptr, nullptr, nullptr, cmd_harmless},
    {"wsd_scan browse_host start", "start browsing for hosts", nullptr, nullptr, wsd_scan_cmd_browse_host_start},
    {"wsd_scan browse_host stop", "stop browsing for hosts", nullptr, nullptr, wsd_scan_cmd_browse_host_stop},
    {"wsd_scan browse_srv", nullptr, nullptr, nullptr, nullptr, cmd_harmless},
    {"wsd_scan browse_srv start", "start service browse", "<host_handle>", nullptr, wsd_scan_cmd_browse_srv_start},
    {"wsd_scan browse_srv stop", "stop service browse", "<browse_handle>", nullptr, wsd_scan_cmd_browse_srv_stop},
    {"wsd_scan get_srv", nullptr, nullptr, nullptr, nullptr, cmd_harmless},
    {"wsd_scan get_srv name", "get service name by handle", "<srv_hndl>", nullptr, wsd_scan_cmd_get_srv_name, cmd_harmless},
    {"wsd_scan get_srv host", "get service host by handle", "<srv_hndl>", nullptr, wsd_scan_cmd_get_srv_host, cmd_harmless},
    {"wsd_scan get_host", nullptr, nullptr, nullptr, nullptr, cmd_harmless},
    {"wsd_scan get_host name", "get host name by handle", "<host_hndl>", nullptr, wsd_scan_cmd_get_host_name, cmd_harmless},
    {"wsd_scan get_host addr", "get host address by handle", "<host_hndl>", nullptr, wsd_scan_cmd_get_host_addr, cmd_harmless},
    {"wsd_scan print_history", "print scan history", nullptr, nullptr, wsd_scan_cmd_print_history},
    {"wsd_scan print_job", "print scan job info by id", "<job_id>", nullptr, wsd_scan_cmd_print_job},
};
// clang-format on

}  // namespace

void wsd_scan_cmd_register()
{
    cmd_register_all(commands);
}
