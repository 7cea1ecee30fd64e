// key_input.h: what the link does with the keys that it reads.
#pragma once

#include <cstdint>

void key_input_init();
// Has the key wait for the screens, if none waits: see panel_keys.h. Follows the sequences of keys
// for service, too. Codes that are no keys are ignored.
void key_input_take(std::uint8_t code);
