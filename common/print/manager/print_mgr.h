// print_mgr.h: the print manager feeds the engine with the job manager's sheets, prints again what
// a jam has spoilt, asks the user to turn the stack for manual duplex, and publishes the status.
//
// Its messages: sheet_messages.h and engine_messages.h.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"
#include "common/pages/status/print_status.h"

constexpr std::uint32_t PRINTMGR_MEDIA_PROMPT_ID = 0x504D4D50;  // "PMMP"

// The paper that a prompt asks for.
struct print_media_info {
    std::uint32_t status = 0;      // the prompt's status word
    std::uint32_t media_size = 0;  // media_size_t
    std::uint16_t tray = 0;
    std::uint16_t media_type = 0;  // media_type_t
};

// The observer is called in the print manager's thread when a prompt begins.
void print_mgr_media_prompt_attach(Observer_t *observer);
// For the prompt that began last; all 0 before the first.
void print_mgr_get_media_info(print_media_info *info);
// Any thread may call what these return. Without a prompt, continuing does nothing.
prompt_continue_fn print_mgr_get_prompt_continue();
prompt_cancel_fn print_mgr_get_prompt_cancel();

void print_mgr_init();
