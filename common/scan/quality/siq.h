// siq.h: image-quality files, with which a host changes the built-in quality of a kind of scan.
//
//     #!siq
//     name = "Mono Copy Text"   # the class
//     gamma = 18
//     white_clip = { 230, 230, 230 }
//
// A file is kept until the power goes. Its settings are applied to every new scanvar of its class,
// and again after each change by a user, which so never wins (scan_quality.h). Anybody may send
// such a file: what doesn't fit a setting is logged and left out.
#pragma once

#include <cstdarg>
#include <string_view>

#include "common/scan/settings/scanvar.h"

// Keeps a file. SCANERR_INVALID_PARAM for a syntax error, when scans would fail with it or come out
// blank or black, or when no scanvar is left to find that out; SCANERR_NO_ENTRY without the name of
// a class.
SCANERR siqdata_add_siqfile(std::string_view text);

// Makes a scanvar of the file's class, with its settings and those for one scan, such as "dpi". The
// pointer must be null, and stays so after an error: SCANERR_OUT_OF_MEMORY, one of those above, or
// that of a setting for one scan. Fax classes and those of colour copies give
// SCANERR_INVALID_PARAM.
SCANERR scanvar_from_siqfile(scanvar *&sv, std::string_view text);

// "(no name)" when files can't name the class.
const char *scanvar_class_name(std::int32_t id);

// Where scanvar_siq_print() (scan_quality.h) prints.
using siq_print_sink = void (*)(const char *format, std::va_list arguments);
// Returns the one before. Null is the console.
siq_print_sink scanvar_siq_set_print_sink(siq_print_sink sink);
