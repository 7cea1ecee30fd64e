// version.h: which firmware this is. The product layer (oem/) defines it.
#pragma once

#include <cstdint>

extern const char *const fw_version_string;
// Not a time: the characters "BLD:", which stand before the build text in the image, as a
// little-endian word.
extern const std::uint32_t fw_build_time;
// When it was built, for which product, and how. Opaque text.
extern const char *const fw_build_string;

// Registers "version".
void fw_version_cmd_init();
