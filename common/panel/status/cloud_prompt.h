// cloud_prompt.h: asks the user whether the printer may register with the cloud print service.
//
// While it is shown it has all keys, and no screen hears of them. All but the first function are
// for the message task.
#pragma once

bool cloud_prompt_active();

void cloud_prompt_begin();
void cloud_prompt_end();
void cloud_prompt_take_key();
// Ends the prompt when the printer's status or job has changed.
void cloud_prompt_check_status();
