/*
 * Writes the XML that describes the printer and its jobs. Two tables lead from the name of an
 * element that a client asks for to the function that writes it, and wsd_write_elements() gets the
 * table together with the job in question. The functions at the end are shared with the events and
 * the job lists, so that a client reads the same structure whether it asks or is told. Values come
 * partly from the running printer and partly from the model's configuration. The printer's state
 * is derived from a status word and, if that has nothing to report, from the consumables.
 */
#include "common/services/wsd/print/wsd_print_elements.h"

#include "common/base/memory/memory.h"
#include "common/network/sockets/host_identity.h"
#include "common/pages/status/print_status.h"
#include "common/print/toner/consumables.h"
#include "common/services/wsd/print/wsd_print.h"
#include "common/services/wsd/print/wsd_print_jobs.h"
#include "common/services/wsd/print/wsd_print_ticket.h"
#include "common/services/wsd/wsd_config.h"
#include "common/services/wsd/wsd_elements.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/system/platform/platform.h"

namespace {

// --- the printer

void wsd_get_printer_description(xml_writer &out, const wsd_job &)
{
    // An IEEE 1284 device ID begins with its length in two bytes, which aren't text and must not
    // get into the XML.
    constexpr int length_bytes = 2;
    const char *device_id = "", *model = "";
    plat_get_1284_device_id(&device_id);
    plat_get_model_name(&model);
    const wsd_print_capabilities_t &can = wsd_oem_get_config().print;
    out.element("wprt:ColorSupported", "false");
    out.element("wprt:DeviceId", device_id + length_bytes);
    out.element("wprt:MultipleDocumentJobsSupported", "false");
    out.element("wprt:PagesPerMinute", can.pages_per_minute);
    out.element("wprt:PagesPerMinuteColor", can.pages_per_minute_color);
    // Gives the host's name with the model in brackets, such as "Office (Model)".
    out.element("wprt:PrinterName", current_host_identity().name + " (" + model + ')');
}

void wsd_print_fill_input_bin(xml_writer &out, int tray, std::uint32_t size, std::uint16_t type)
{
    // Capacity and level come from the configuration and are the same for both trays; nothing is
    // measured. Just the size and type of the paper belong to the tray itself.
    const wsd_config_vals &config = wsd_oem_get_config();
    std::string name = "Tray" + std::to_string(tray);
    out.element("wprt:InputBinEntry", {{"Name", name}, {"Removed", "false"}}, [&] {
        out.element("wprt:FeedDirection", "ShortEdgeFirst");
        out.element("wprt:MediaSize", wsd_print_size_name(size));
        out.element("wprt:MediaType", wsd_print_type_name(type));
        out.element("wprt:Capacity", config.tray_capacity);
        out.element("wprt:Level", config.tray_level);
    });
}

void wsd_get_printer_configuration(xml_writer &out, const wsd_job &)
{
    // wsd_print_send_event_rate() sends this same element when a client changes the rate.
    out.element("wprt:PrinterEventRate", wsd_get_event_rate());
    out.element("wprt:Storage", [&] {
        out.element("wprt:StorageEntry", {{"Name", "RAM"}}, [&] {
            out.element("wprt:Type", "RAM");
            // The size is divided by 1024, but the free memory is a percentage. Dividing the total
            // by 100 first avoids a product that could overflow: 16,000,000 free of 64,000,000
            // gives 16,000,000 / 640,000 = 25.
            out.element("wprt:Size", mem_get_total_size() / 1024);
            out.element("wprt:Free", mem_get_free_size() / (mem_get_total_size() / 100));
        });
    });
    out.element("wprt:Consumables", [&] {
        // This is the exact percentage, whereas the event about a toner level sends the stepped
        // one, so the two can differ for the same cartridge.
        for (unsigned i = 0; i < consumable_get_num_consumables(); ++i)
            wsd_print_fill_consumable(out, i, consumable_get_percent_remaining(i));
    });
    // Read once, so that both entries come from the same reading of the trays.
    tray_config_t trays = wsd_print_get_trays();
    out.element("wprt:InputBins", [&] {
        wsd_print_fill_input_bin(out, 1, trays.tray1_media_size, trays.tray1_media_type);
        wsd_print_fill_input_bin(out, 2, trays.tray2_media_size, trays.tray2_media_type);
    });
    out.element("wprt:Finishings", [&] {
        // These are fixed answers and don't depend on the model's configuration.
        for (const char *name : {"CollationSupported", "JogOffsetSupported", "DuplexerInstalled",
                                 "StaplerInstalled", "HolePunchInstalled"})
            out.element(std::string{"wprt:"} + name, "false");
    });
}

void wsd_get_printer_status(xml_writer &out, const wsd_job &)
{
    out.element("wprt:PrinterCurrentTime", wsd_time_text(wsd_get_time()));
    // Events write the state with the same function, so a client that asks and one that subscribes
    // get the same words for the same status.
    wsd_print_write_state(out, pec_get_current_printstatus());
    out.element("wprt:QueuedJobCount", 0);  // the printer doesn't count them
}

void wsd_get_default_print_ticket(xml_writer &out, const wsd_job &)
{
    // There is no job here to take the names from, so fixed ones stand in. The job's own
    // "PrintTicket" below uses the same function with real names.
    wsd_get_print_ticket(out, "Default Job Name", "unknown");
}

void write_range(xml_writer &out, const char *name, int min, int max)
{
    // The lower limits that callers pass are constants and the upper ones come from the
    // configuration.
    out.element(name, [&] {
        out.element("wprt:MinValue", min);
        out.element("wprt:MaxValue", max);
    });
}

void write_list(xml_writer &out, const char *name, wsd_print_capabilities_t::texts values)
{
    out.element(name, [&] {
        // Each value gets an element of its own; an empty list leaves the outer element without
        // content.
        for (const char *value : values)
            out.element("wprt:AllowedValue", value);
    });
}

void wsd_get_printer_capabilities(xml_writer &out, const wsd_job &)
{
    const wsd_print_capabilities_t &can = wsd_oem_get_config().print;
    out.element("wprt:JobValues", [&] {
        out.element("wprt:JobProcessing", [&] {
            write_range(out, "wprt:Copies", wsd_print_min_copies, can.max_copies);
            write_range(out, "wprt:Priority", wsd_print_min_priority, can.max_priority);
        });
        out.element("wprt:DocumentProcessing", [&] { wsd_print_write_allowed_processing(out); });
    });
    out.element("wprt:DocumentValues", [&] {
        out.element("wprt:DocumentDescription", [&] {
            // SendDocument checks a document against these same two lists, so what is announced
            // here is what is accepted there.
            write_list(out, "wprt:Compression", can.compressions);
            write_list(out, "wprt:Format", can.formats);
        });
    });
}

// These functions take a job because they share the type wsd_element with the job's elements
// below. They ignore it, and their caller passes an empty one.
constexpr wsd_element printer_elements[] = {
    {"PrinterDescription", wsd_get_printer_description},
    {"PrinterConfiguration", wsd_get_printer_configuration},
    {"PrinterStatus", wsd_get_printer_status},
    {"DefaultPrintTicket", wsd_get_default_print_ticket},
    {"PrinterCapabilities", wsd_get_printer_capabilities},
};

// --- jobs

void write_job_state(xml_writer &out, const wsd_job &job, const char *state, const char *reasons)
{
    // The names of the two elements are parameters because a job that has ended uses others than a
    // running one, with the same content. A job has a single reason at a time, so the list of
    // reasons has one entry.
    out.element("wprt:JobId", job.id);
    out.element(state, wsd_job_state_name(job.state));
    out.element(reasons,
                [&] { out.element("wprt:JobStateReason", wsd_job_reason_name(job.reason)); });
}

void write_names(xml_writer &out, const wsd_job &job)
{
    out.element("wprt:JobName", job.name);
    out.element("wprt:JobOriginatingUserName", job.user_name);
}

void write_progress(xml_writer &out, const wsd_job &job)
{
    out.element("wprt:KOctetsProcessed", job.koctets_processed);
    out.element("wprt:MediaSheetsCompleted", job.sheets_completed);
    out.element("wprt:NumberOfDocuments", job.num_documents);
}

void wsd_print_get_documents(xml_writer &out, const wsd_job &)
{
    // A job has at most one document, hence the fixed id 1. Compression and format are the first
    // in the configuration's lists, not what the client sent with the job, so neither list may be
    // empty.
    out.element("wprt:Document", [&] {
        out.element("wprt:DocumentDescription", [&] {
            out.element("wprt:DocumentId", 1);
            out.element("wprt:Compression", wsd_oem_get_config().print.compressions.front());
            out.element("wprt:Format", wsd_oem_get_config().print.formats.front());
        });
        out.element("wprt:DocumentProcessing", [&] { wsd_print_get_document_processing(out); });
    });
}

// For the names of elements that clients ask about a job. The job passed to these functions is the
// one that wsd_print_get_job_elements() has found.
constexpr wsd_element job_elements[] = {
    {"JobStatus", wsd_print_get_job_status},
    {"PrintTicket", [](xml_writer &out,
                       const wsd_job &job) { wsd_get_print_ticket(out, job.name, job.user_name); }},
    {"Documents", wsd_print_get_documents},
};

// --- the printer's state

struct printer_state {
    // These texts go to the client unchanged. The primary reason and the entry in the list of
    // reasons are separate because they can differ: an open cover has "DoorOpen" as the first and
    // "None" as the second.
    const char *name, *primary_reason, *reason;
};

// The classes without a name never occur in this printer.
constexpr struct {
    // Compared with print_status_class_of(), and the first row that fits is taken. A second row
    // for the same class would have no effect.
    int status_class;  // of the print system
    printer_state state;
} class_states[] = {
    {status_class_printing, {"Processing", "None", "None"}},
    {0x84, {"Processing", "None", "None"}},
    {status_class_cover, {"Stopped", "DoorOpen", "None"}},
    {status_class_paper_out, {"Stopped", "MediaEmpty", "MediaEmpty"}},
    {status_class_jam, {"Stopped", "MediaJam", "MediaJam"}},
    {0x0E, {"Stopped", "MediaJam", "MediaJam"}},
    {status_class_prompt, {"Stopped", "MediaNeeded", "MediaNeeded"}},
    {0x29, {"Stopped", "OutputAreaFull", "OutputAreaFull"}},
    {0x0F, {"Stopped", "AttentionRequired", "AttentionRequired"}},
    {0x22, {"Stopped", "AttentionRequired", "AttentionRequired"}},
};

// These hold while the print system itself has nothing to report.
constexpr struct {
    // The order of the rows is the order of importance: wsd_get_printer_status_values() looks for
    // the first status in all consumables before it tries the next. Low toner is the one row that
    // leaves the printer "Idle", as it can still print.
    int consumable_status;
    printer_state state;
} consumable_states[] = {
    {CONSUMABLE_STATUS_MISSING, {"Stopped", "MarkerFailure", "MarkerFailure"}},
    {CONSUMABLE_STATUS_MISMATCH, {"Stopped", "MarkerFailure", "MarkerFailure"}},
    {CONSUMABLE_STATUS_OUT, {"Stopped", "MarkerSupplyEmpty", "MarkerSupplyEmpty"}},
    {CONSUMABLE_STATUS_LOW, {"Idle", "MarkerSupplyLow", "MarkerSupplyLow"}},
};
// For fatal words whose class has no row in class_states.
constexpr printer_state part_has_failed{"Stopped", "AttentionRequired", "AttentionRequired"};
constexpr printer_state idle{"Idle", "None", "None"};

// Goes from the specific to the general: the class of the word, then fatal errors, then
// consumables, then idle. The result refers to a constant table, so callers may keep it.
const printer_state &wsd_get_printer_status_values(print_status word)
{
    for (const auto &[status_class, state] : class_states) {
        if (status_class == print_status_class_of(word))
            return state;
    }
    // Must come after the table, or a fatal word of a listed class would lose its more exact
    // reason.
    if (print_status_is_fatal(word))
        return part_has_failed;
    // The statuses are in the outer loop so that the worst one wins, whatever its cartridge. With
    // cartridge 0 low and cartridge 1 missing the result is "MarkerFailure"; with the loops
    // exchanged it would be "MarkerSupplyLow".
    for (const auto &[status, state] : consumable_states) {
        for (unsigned i = 0; i < consumable_get_num_consumables(); ++i) {
            if (consumable_get_status(i) == status)
                return state;
        }
    }
    return idle;
}

}  // namespace

soap_result wsd_print_get_printer_elements(service_call &call)
{
    return wsd_write_elements(call, wsd_print_service, "wprt:PrinterElements", printer_elements,
                              {});
}

soap_result wsd_print_get_job_elements(service_call &call)
{
    wsd_job job;
    // A number that belongs to no job ends here with a fault, before any element is written.
    // Otherwise `job` is a copy, which later changes to the job's state don't reach.
    soap_result result = wsd_print_find_job(call, "Jobid: %d", job);
    return result.fault
               ? result
               : wsd_write_elements(call, wsd_print_service, "wprt:JobElements", job_elements, job);
}

void wsd_print_write_state(xml_writer &out, print_status word)
{
    const printer_state &state = wsd_get_printer_status_values(word);
    out.element("wprt:PrinterState", state.name);
    out.element("wprt:PrinterPrimaryStateReason", state.primary_reason);
    out.element("wprt:PrinterStateReasons",
                [&] { out.element("wprt:PrinterStateReason", state.reason); });
}

void wsd_print_get_job_status(xml_writer &out, const wsd_job &job)
{
    // Leaves out the names of the job and its user, which the summary and the end of a job do
    // have.
    write_job_state(out, job, "wprt:JobState", "wprt:JobStateReasons");
    write_progress(out, job);
}

void wsd_print_write_job_summary(xml_writer &out, const wsd_job &job)
{
    write_job_state(out, job, "wprt:JobState", "wprt:JobStateReasons");
    write_names(out, job);
    write_progress(out, job);
}

void wsd_print_write_job_end(xml_writer &out, const wsd_job &job)
{
    // Has the content of a summary under the names for a finished job, so the caller should pass a
    // job whose state is final.
    write_job_state(out, job, "wprt:JobCompletedState", "wprt:JobCompletedStateReasons");
    write_names(out, job);
    write_progress(out, job);
}

// Never returns null, so the result can go straight into a string. The conditions in
// wsd_print_events.cpp keep it as a string_view, so the text must stay where it is.
const char *wsd_print_consumable_name(unsigned consumable)
{
    const char *name = wsd_oem_colorant_name(consumable);
    return name ? name : "unknown";
}

// The caller passes the level because answers use the exact percentage and events the stepped one.
// A colour "Black" gives the name "BlackSupply", an unnamed one "unknownSupply".
void wsd_print_fill_consumable(xml_writer &out, unsigned consumable, unsigned percent_left)
{
    std::string color = wsd_print_consumable_name(consumable);
    out.element("wprt:ConsumableEntry", {{"Name", color + "Supply"}}, [&] {
        out.element("wprt:Type", wsd_oem_get_config().consumable_type);
        out.element("wprt:Color", color);
        out.element("wprt:Level", percent_left);
    });
}
