#include "common/pages/status/print_status.h"

namespace {

struct {
    print_system_status_t subject;
    bool tray_has_paper = true;
} state;

constexpr struct {
    std::uint32_t word;
    const char *text;
} word_texts[] = {
    {status_tray_empty, "Tray empty"},
    {status_cooling_down, "Cooling down"},
    {status_cancelling, "Cancelling"},
    {status_no_cartridge, "No cartridge"},
    {status_cartridge_mismatch, "Wrong cartridge"},
    {status_cartridge_life_end, "Replace cartridge"},
};

constexpr struct {
    print_status_class status_class;
    const char *text;
} class_texts[] = {
    {status_class_cover, "Cover open"},     {status_class_toner_low, "Toner low"},
    {status_class_paper_out, "Paper out"},  {status_class_jam, "Paper jam"},
    {status_class_prompt, "Manual duplex"}, {status_class_printing, "Printing"},
    {status_class_fuser, "Fuser error"},    {status_class_laser, "Laser error"},
    {status_class_motor, "Motor error"},    {status_class_warming_up, "Warming up"},
    {status_class_ready, "Ready"},          {status_class_sleeping, "Sleep"},
};

// Services attach in any order, some of them before the print manager starts.
Subject_t *subject()
{
    return subject_init_once(&state.subject, PrintJobMgr_PrintStatus_ID);
}

const print_system_status_t &checked(const Subject_t *subject)
{
    VALIDATE_OBJECT_KEY(subject, Subject_t, subject_observer_oid_key, PrintJobMgr_PrintStatus_ID);
    return *static_cast<const print_system_status_t *>(subject);
}

}  // namespace

void pec_attachobserver_printstatus(Observer_t *observer)
{
    subject_attach(subject(), observer);
}

void pec_detachobserver_printstatus(Observer_t *observer)
{
    subject_detach(subject(), observer);
}

print_status pec_get_current_printstatus()
{
    return state.subject.status;
}

print_status pec_get_printstatus(const Subject_t *subject)
{
    return checked(subject).status;
}

prompt_continue_fn pec_get_continue_callback(const Subject_t *subject)
{
    return checked(subject).on_continue;
}

prompt_cancel_fn pec_get_cancel_callback(const Subject_t *subject)
{
    return checked(subject).on_cancel;
}

const char *print_status_text(std::uint32_t word)
{
    for (const auto &row : word_texts) {
        if (row.word == word)
            return row.text;
    }
    for (const auto &row : class_texts) {
        if (row.status_class == print_status_class_of(word))
            return row.text;
    }
    return "Initializing";
}

bool print_tray_has_paper()
{
    return state.tray_has_paper;
}

void pec_set_printstatus(print_status word)
{
    if (word == state.subject.status)
        return;
    state.subject.status = word;
    subject_notify(subject());
}

void pec_set_prompt_callbacks(prompt_continue_fn on_continue, prompt_cancel_fn on_cancel)
{
    state.subject.on_continue = on_continue;
    state.subject.on_cancel = on_cancel;
}

void print_tray_set_has_paper(bool has_paper)
{
    state.tray_has_paper = has_paper;
}
