// string_mgr.h: the texts of the panel and the reports, in the language of the user.
#pragma once

#include <cstdint>

// The table's index in the top byte, the text's below.
using string_id_t = std::uint32_t;

enum string_mgr_localization : std::uint32_t { string_mgr_loc_none, string_mgr_loc_full };

// "NO STRING!" when there is no such text.
const char *string_mgr_get_string(string_id_t id, string_mgr_localization localization);
