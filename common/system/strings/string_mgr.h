// string_mgr.h: texts in the language of the user.
//
// The panel has texts of its own; these are for everything else.
#pragma once

#include <cstdint>

struct Observer_t;
struct Subject_t;

// The table's index in the top byte, the text's below.
using string_id_t = std::uint32_t;

enum string_mgr_localization : std::uint32_t { string_mgr_loc_none, string_mgr_loc_full };

// "NO STRING!" when there is no such text. Without localization it is the English one.
const char *string_mgr_get_string(string_id_t id, string_mgr_localization localization);

// --- languages

enum string_mgr_language_t : std::uint8_t {
    STRING_MGR_ENGLISH,
    STRING_MGR_TRADITIONAL_CHINESE,
    STRING_MGR_SIMPLIFIED_CHINESE,
    STRING_MGR_LANGUAGES,
};

std::uint8_t string_mgr_get_language();
std::uint8_t string_mgr_get_default_language();
// Return 0 when the language is in use and stored, and tell the observers.
int string_mgr_set_language(std::uint8_t language);
int string_mgr_set_default_language(std::uint8_t language);

// The same languages; setting them this way doesn't tell the observers. -11 for a null pointer.
int string_mgr_config_get_language(std::uint8_t *language);
int string_mgr_config_get_default_language(std::uint8_t *language);
// -1 for a language that has no texts. The default becomes the current one too.
int string_mgr_config_set_language(std::uint8_t language);
int string_mgr_config_set_default_language(std::uint8_t language);

// --- notification of a new language

constexpr std::uint32_t STRING_MGR_EVENT_ID = 0x53545249;

int string_mgr_attach_observer(Observer_t *observer);
// For the observer: the language that is now in use.
std::uint8_t string_mgr_get_new_language(const Subject_t *subject);

void string_mgr_init();
