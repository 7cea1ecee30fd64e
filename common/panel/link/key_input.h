// key_input.h: what the link does with the keys that it reads.
#pragma once

#include <cstdint>

void key_input_init();
// Codes that are no keys are ignored.
void key_input_take(std::uint8_t code);
