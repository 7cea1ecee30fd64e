// string_mgr.h: texts in the language of the user.
//
// The panel has texts of its own; these are for everything else.
#pragma once

#include <cstdint>

struct Observer_t;
struct Subject_t;

// The table's index in the top byte, the text's below.
using string_id_t = std::uint32_t;
constexpr std::uint32_t string_table_index(string_id_t id)
{
    return id >> 24;
}
constexpr std::uint32_t string_text_index(string_id_t id)
{
    return id & 0xFFFFFF;
}

enum string_mgr_localization : std::uint32_t { string_mgr_loc_none, string_mgr_loc_full };

constexpr string_id_t string_before_noon = 0x2000038;  // " AM"
constexpr string_id_t string_after_noon = 0x2000039;

// The text in the user's language, or without localization in English. "NO STRING!" when it is
// missing, and before string_mgr_init(). An id beyond the tables halts the firmware.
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
// Return 0 after telling the observers, or -1: for an unknown language, which changes nothing, and
// when the change couldn't be stored and holds for this run only. Setting the default language sets
// the current one, too.
int string_mgr_set_language(std::uint8_t language);
int string_mgr_set_default_language(std::uint8_t language);

// Store the same languages in `*language`. Return 0, or -11 for a null pointer.
int string_mgr_config_get_language(std::uint8_t *language);
int string_mgr_config_get_default_language(std::uint8_t *language);
// Like string_mgr_set_language() and its twin, but don't tell the observers.
int string_mgr_config_set_language(std::uint8_t language);
int string_mgr_config_set_default_language(std::uint8_t language);

// --- notification of a new language

constexpr std::uint32_t STRING_MGR_EVENT_ID = 0x53545249;

int string_mgr_attach_observer(Observer_t *observer);  // returns 0
// For the observer: the language that is now in use.
std::uint8_t string_mgr_get_new_language(const Subject_t *subject);

void string_mgr_init();
