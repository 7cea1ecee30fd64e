/*
 * Turns changes of the printer, its toner and its jobs into WSD events. The callbacks and the
 * wsd_print_send functions merely post work to one thread, which writes the XML and notifies the
 * subscribers, so the print system isn't held up by the network. Some posts carry a key made of a
 * topic and, for jobs, the job's number. That thread also keeps the list of active conditions:
 * each new status is compared with it to find which conditions begin and which are over.
 */
#include "common/services/wsd/print/wsd_print_events.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

#include "common/pages/status/print_status.h"
#include "common/print/toner/consumables.h"
#include "common/services/wsd/print/wsd_print.h"
#include "common/services/wsd/print/wsd_print_elements.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/system/jobs/sys_job_mgr.h"

namespace {

// These are the first part of the keys for posts. Topics need different values, or a job's status
// and the printer's would count as the same matter.
enum topic_kind : unsigned { status_summary, condition_update, job_status };

wsd_event_thread events;

void notify(const char *event, const soap_content &write)
{
    web_service_notify(wsd_print_service, event, write);
}

// --- conditions: what needs a person, from its beginning to its end

struct condition {
    // The texts aren't owned. They must be literals or names that outlive the condition, such as
    // those of wsd_print_consumable_name().
    std::string_view group, component, name, severity;

    // All four texts must agree for a condition to count as the same one going on. That is how two
    // cartridges that are both low remain two conditions.
    bool operator==(const condition &) const = default;
};

struct active_condition {
    // Sent at the beginning and again at the end, so that a client can tell which condition has
    // been cleared.
    int id;
    condition what;
};

// Only the event thread uses these.
struct {
    std::vector<active_condition> active;
    // Goes up with each condition that begins. A jam that is cleared and comes back gets a new
    // number.
    int next_id = 1;
} conditions;

// The toner's conditions are named like those of a tray; their component tells clients which is
// meant.
std::vector<condition> find_conditions(print_status word)
{
    std::vector<condition> found;
    // The jam is read from the word, but the toner's conditions from the consumables as they are
    // now. A forced status therefore doesn't hide or invent toner conditions.
    if (print_status_class_of(word) == status_class_jam)
        found.push_back({"InputBin", "Input", "Jam", "Critical"});
    for (unsigned i = 0; i < consumable_get_num_consumables(); ++i) {
        const char *name = wsd_print_consumable_name(i);
        if (consumable_get_status(i) == CONSUMABLE_STATUS_LOW)
            found.push_back({"Consumable", name, "InputTraySupplyLow", "Warning"});
        if (consumable_get_status(i) == CONSUMABLE_STATUS_OUT)
            found.push_back({"Consumable", name, "InputTraySupplyEmpty", "Critical"});
    }
    return found;
}

void send_condition(const active_condition &condition)
{
    notify("PrinterStatusConditionEvent", [&](xml_writer &out) {
        out.element("wprt:DeviceCondition", {{"Id", std::to_string(condition.id)}}, [&] {
            out.element("wprt:Time", wsd_time_text(wsd_get_time()));
            out.element("wprt:Name", condition.what.name);
            out.element("wprt:Component", [&] {
                out.element("wprt:Group", condition.what.group);
                out.element("wprt:Name", condition.what.component);
            });
            out.element("wprt:Severity", condition.what.severity);
        });
    });
}

void send_cleared(const active_condition &condition)
{
    notify("PrinterStatusConditionClearedEvent", [&](xml_writer &out) {
        out.element("wprt:DeviceConditionCleared", [&] {
            // This is the id from the event with which the condition began.
            out.element("wprt:ConditionId", condition.id);
            out.element("wprt:ConditionClearTime", wsd_time_text(wsd_get_time()));
        });
    });
}

// Sends just the differences. If jam 1 is active and the new status has no jam but low black
// toner, 1 is reported as cleared and removed, and the toner begins as 2. The same status again
// sends nothing.
void update_conditions(print_status word)
{
    std::vector<condition> now = find_conditions(word);
    auto is_over = [&](const active_condition &each) {
        return std::ranges::count(now, each.what) == 0;
    };
    // The clearing events are sent in a loop of their own, as erase_if moves entries about while
    // it removes them.
    for (const active_condition &each : conditions.active) {
        if (is_over(each))
            send_cleared(each);
    }
    std::erase_if(conditions.active, is_over);
    for (const condition &each : now) {
        if (std::ranges::count(conditions.active, each, &active_condition::what) > 0)
            continue;
        conditions.active.push_back({conditions.next_id++, each});
        send_condition(conditions.active.back());
    }
}

// --- what others report

void print_status_updater(Observer_t *, Subject_t *subject)
{
    wsd_print_send_status(pec_get_printstatus(subject));
}

void wsd_print_consumable_status_cb(unsigned)
{
    // A cartridge's change needn't change the status word, so the current word is sent once more.
    // The consumables are read anew when the state and the conditions are worked out.
    wsd_print_send_status(pec_get_current_printstatus());
}

void wsd_print_toner_level_cb(unsigned consumable)
{
    // Takes the number by value, since the post runs after this callback has returned. The level
    // is read at that time, too.
    events.post([=] {
        notify("PrinterElementsChangeEvent", [&](xml_writer &out) {
            out.element("wprt:ElementChanges", [&] {
                out.element("wprt:PrinterConfiguration", [&] {
                    out.element("wprt:Consumables", [&] {
                        wsd_print_fill_consumable(
                            out, consumable, consumable_get_percent_remaining_stepped(consumable));
                    });
                });
            });
        });
    });
}

void send_job_status(std::uint32_t id)
{
    // Looked up when the event is about to be sent, so it tells the job's latest state rather than
    // the one at the time of the call. If the job can't be found any more, there is no event.
    std::optional<wsd_job> job = wsd_find_job(wsd_protocol::print, id);
    if (job)
        notify("JobStatusEvent", [&](xml_writer &out) {
            out.element("wprt:JobStatus", [&] { wsd_print_get_job_status(out, *job); });
        });
}

void send_job_end(const wsd_job &job)
{
    notify("JobEndStateEvent", [&](xml_writer &out) {
        out.element("wprt:JobEndState", [&] { wsd_print_write_job_end(out, job); });
    });
}

}  // namespace

wsd_event_thread &wsd_print_events()
{
    return events;
}

void wsd_print_events_init()
{
    // The thread starts before anything is attached, because the callbacks post to it.
    events.start("WSD Print Events");
    // Static because the print system is given its address and calls it after this function has
    // returned.
    static Observer_t observer{.update = print_status_updater,
                               .subject_observer_oid_key = PrintJobMgr_PrintStatus_ID};
    pec_attachobserver_printstatus(&observer);
    consumable_register_status_listener(wsd_print_consumable_status_cb);
    consumable_register_level_listener(wsd_print_toner_level_cb);
}

void wsd_print_send_job_status(std::uint32_t job_id)
{
    // With the job's number in the key, one busy job doesn't hold back the status of another.
    events.post_paced({job_status, job_id}, [=] { send_job_status(job_id); });
}

void wsd_print_send_job_end(const wsd_job &job)
{
    // Must be the same key as in wsd_print_send_job_status(). The job itself is copied into the
    // post, so the event doesn't depend on finding it later.
    events.reset_pace({job_status, job.id});
    // A switch-off waits until the event has been sent.
    events.post([=, host = std::make_shared<sjm_host_to_tell>()] { send_job_end(job); });
}

void wsd_print_send_event_rate()
{
    events.post([] {
        notify("PrinterElementsChangeEvent", [](xml_writer &out) {
            out.element("wprt:ElementChanges", [&] {
                out.element("wprt:PrinterConfiguration",
                            [&] { out.element("wprt:PrinterEventRate", wsd_get_event_rate()); });
            });
        });
    });
}

void wsd_print_send_status(print_status word)
{
    // The word is copied, so the summary tells the status that was reported and not the one at the
    // time of sending.
    events.post_paced({status_summary}, [=] {
        notify("PrinterStatusSummaryEvent", [=](xml_writer &out) {
            out.element("wprt:StatusSummary", [&] { wsd_print_write_state(out, word); });
        });
    });
    // Has a key of its own, apart from the summary's. Words may be skipped here:
    // update_conditions() compares with what is still active, not with the word before.
    events.post_latest({condition_update}, [=] { update_conditions(word); });
}
