// print_status.h: the status of the print system, and who is told when it changes.
//
// Any thread may ask. Observers are called in the print manager's thread and must not wait for it.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"
#include "common/pages/status/status_words.h"

// The key of the observers below: see observer.h.
constexpr std::uint32_t PrintJobMgr_PrintStatus_ID = 0x50535453;

// The user's answers to a prompt. The arguments mean nothing: callers pass null and zeros.
using prompt_continue_fn = void (*)(void *, std::uint32_t, std::uint32_t);
using prompt_cancel_fn = void (*)(void *);

struct print_system_status_t : Subject_t {
    print_status status = status_starting;
    prompt_continue_fn on_continue = nullptr;
    prompt_cancel_fn on_cancel = nullptr;
};

// May come before the print manager has started.
void pec_attachobserver_printstatus(Observer_t *observer);
void pec_detachobserver_printstatus(Observer_t *observer);

print_status pec_get_current_printstatus();
print_status pec_get_printstatus(const Subject_t *subject);
prompt_continue_fn pec_get_continue_callback(const Subject_t *subject);
prompt_cancel_fn pec_get_cancel_callback(const Subject_t *subject);

// A few words for people, such as "Paper out".
const char *print_status_text(std::uint32_t word);

// What the tray's sensor last said; true before that.
bool print_tray_has_paper();

// --- for the print manager

// Tells the observers if the word is another than before.
void pec_set_printstatus(print_status word);
void pec_set_prompt_callbacks(prompt_continue_fn on_continue, prompt_cancel_fn on_cancel);
void print_tray_set_has_paper(bool has_paper);
