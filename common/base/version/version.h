// version.h: which firmware this is. The product layer (oem/) defines it.
#pragma once

#include <cstdint>

extern const char *const fw_version_string;
// The characters "BLD:" as a little-endian word. They mark the build text in the image.
extern const std::uint32_t fw_build_time;
// When it was built, for which product, and how. Opaque text.
extern const char *const fw_build_string;

// Registers "version".
void fw_version_cmd_init();
