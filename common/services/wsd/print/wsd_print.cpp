/*
 * Ties the printer service of WSD together: the table that leads from a SOAP operation to its
 * handler, the description that the web server registers, and the debug commands. Two operations
 * are handled here, the lists of jobs and the event rate; the handlers of the others are in
 * wsd_print_jobs.cpp and wsd_print_elements.cpp. Handlers write to call.answer and return an empty
 * result, or return a fault. Some commands take the same paths as real events, so that subscribers
 * can't tell a forced status from a real one.
 */
#include "common/services/wsd/print/wsd_print.h"

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/services/wsd/print/wsd_print_elements.h"
#include "common/services/wsd/print/wsd_print_events.h"
#include "common/services/wsd/print/wsd_print_jobs.h"
#include "common/services/wsd/wsd.h"
#include "common/services/wsd/wsd_config.h"
#include "common/services/wsd/wsd_jobs.h"

namespace {

constexpr std::uint32_t longest_event_rate = 600;  // seconds between two events

constexpr soap_fault bad_rate{soap_fault::sender, "wprt:InvalidArgs",
                              "At least one input argument is invalid."};

// Returns 0 for anything but a number from 1 to 600.
std::uint32_t read_event_rate(std::string_view text)
{
    // Text that isn't a number becomes 0 and so shares the answer for a bad rate: "600" gives 600,
    // while "601", "0" and "fast" all give 0.
    const std::uint32_t rate = str_to_number<std::uint32_t>(text).value_or(0);
    return rate <= longest_event_rate ? rate : 0;
}

soap_result set_event_rate(service_call &call)
{
    std::uint32_t rate =
        read_event_rate(call.request.child_text({wsd_print_namespace, "EventRate"}));
    if (rate == 0)
        return {&bad_rate};
    // The new rate is stored before the event is posted, because the event's text reads it back
    // with wsd_get_event_rate().
    wsd_set_event_rate(rate);
    wsd_print_send_event_rate();
    return {};
}

// --- lists of jobs

template <bool active>
soap_result list_jobs(service_call &call)
{
    xml_writer &out = call.answer;
    out.element(active ? "wprt:ActiveJobs" : "wprt:JobHistory", [&] {
        // Both operations read the same list and divide it by the `active` flag, so a job is in
        // one of the two answers and moves to the history as soon as it has ended.
        for (const wsd_job &job : wsd_list_jobs(wsd_protocol::print)) {
            if (job.active == active)
                out.element("wprt:JobSummary", [&] { wsd_print_write_job_summary(out, job); });
        }
    });
    return {};
}

constexpr service_operation operations[] = {
    {"CreatePrintJob", wsd_print_create_job},
    {"SendDocument", wsd_print_send_document},
    {"AddDocument", wsd_print_add_document},
    {"CancelJob", wsd_print_cancel_job},
    {"GetPrinterElements", wsd_print_get_printer_elements},
    {"GetJobElements", wsd_print_get_job_elements},
    {"GetActiveJobs", list_jobs<true>},
    {"GetJobHistory", list_jobs<false>},
    {"SetEventRate", set_event_rate},
};

// --- commands

template <print_status word>
int force_status(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // The forced word isn't kept: GetPrinterElements still reads the print system's own status. A
    // forced paper jam also begins a "Jam" condition, which ends with the next status that is no
    // jam.
    wsd_print_send_status(word);
    return CMD_OK;
}

int run_rate(int argc, char **argv)
{
    // argv[0] is the command itself, so the rate is in argv[1] and a missing or second argument
    // counts as a usage error.
    std::uint32_t rate = argc == 2 ? read_event_rate(argv[1]) : 0;
    if (rate == 0)
        return CMD_USAGE_ERROR;
    // Unlike SetEventRate, this sends no event about the new rate.
    wsd_set_event_rate(rate);
    return CMD_OK;
}

int run_state(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("WSD is now: %s\n", wsd_get_enabled() ? "enabled" : "disabled");
    return CMD_OK;
}

template <bool enabled>
int run_switch(int argc, char **argv)
{
    // With an argument too many nothing is switched, and run_state() returns the usage error.
    // Otherwise it prints the state as read back after the switch.
    if (argc == 1)
        wsd_set_enabled(enabled);
    return run_state(argc, argv);
}

// clang-format off
constexpr cmd_definition commands[] = {
    {"wsd_prt", nullptr, nullptr, nullptr, nullptr},
    {"wsd_prt status", nullptr, nullptr, nullptr, nullptr},
    {"wsd_prt status door", "force the door WSD status", nullptr, nullptr, force_status<status_cover_open>},
    {"wsd_prt status paperout", "force the paper out WSD status", nullptr, nullptr, force_status<status_paper_out>},
    {"wsd_prt status paperjam", "force the paperjam WSD status", nullptr, nullptr, force_status<status_jam_at_feed>},
    {"wsd_prt status printing", "force the printing WSD status", nullptr, nullptr, force_status<status_printing>},
    {"wsd_prt status manual_duplex", "force the manual duplex WSD status", nullptr, nullptr, force_status<status_manual_duplex>},
    {"wsd_prt rate", "set the dpws event rate", "<rate>", "<rate> is 1-600", run_rate},
    {"wsd_prt enable", "WSD enable", nullptr, nullptr, run_switch<true>},
    {"wsd_prt disable", "WSD disable", nullptr, nullptr, run_switch<false>},
    {"wsd_prt state", "Find if WSD is enabled/disabled", nullptr, nullptr, run_state, cmd_harmless},
};
// clang-format on

}  // namespace

// The id comes from the configuration while this object is being initialised, so
// wsd_oem_get_config() must work that early.
const web_service wsd_print_service{.path = "/printer",
                                    .name_space = wsd_print_namespace,
                                    .prefix = "wprt",
                                    .type = "PrinterServiceType",
                                    .device_type = "PrintDeviceType",
                                    .id = wsd_oem_get_config().printer_id,
                                    .operations = operations,
                                    .wsdl = "WSDPrinterService.wsdl"};

void wsd_print_init()
{
    // The commands come last because those that force a status post to the event thread, which
    // wsd_print_events_init() starts.
    web_service_register(wsd_print_service);
    wsd_print_events_init();
    cmd_register_all(commands);
}
