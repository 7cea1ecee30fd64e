// language.h: the panel's language.
#pragma once

#include <cstdint>
#include <string>

#include "common/panel/texts/panel_language.h"

// A panel_language, which is also the number of the country.
std::uint8_t mfp_panel_language_get();
// Also sets the country. With `redraws`, the screen on show is drawn in the new language at once.
void mfp_panel_language_set(std::uint8_t code, bool redraws);

// "100%", or "%100" in Turkish.
std::string panel_percentage(std::uint32_t percentage);

// Registers the service command 0xFF22, by which a host chooses the language.
void panel_language_init();
