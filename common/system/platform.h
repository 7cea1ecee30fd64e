// platform.h: which machine this is.
#pragma once

#include <cstdint>

// Store a pointer to a text that stays. Return 0.
int plat_get_model_name(const char **name);
int plat_get_formatter_serial_number(const char **number);

// Stores how often the printer was started. Returns 0.
int plat_get_boot_count(std::uint32_t *count);
