// printvar.h: the print settings, which hold for pages that don't say otherwise.
//
// Any thread may call. Functions that return an int return 0, or -1 for a null pointer or a value
// that the printer doesn't know.
#pragma once

#include <cstdint>

#include "common/pages/job/print_records.h"

// The printer has one tray, which is taken to hold the default paper. Tray 2 is always 0.
struct tray_config_t {
    std::uint16_t tray1_media_type;
    std::uint16_t tray2_media_type;
    std::uint32_t tray1_media_size;
    std::uint32_t tray2_media_size;
    std::uint16_t default_media_type;
    std::uint32_t default_media_size;
};
int printvar_get_trayconfig(tray_config_t *config);

// Until one is set, the size is the usual one of the machine's country.
int printvar_get_default_media_size(std::uint32_t *size);
int printvar_set_default_media_size(const std::uint32_t *size);
int printvar_get_default_media_type(std::uint16_t *type);
int printvar_set_default_media_type(const std::uint16_t *type);

// A copy of the default size in RAM: 0 until it or the setting above is set.
std::uint32_t printvar_get_cached_media_size();
void printvar_set_cached_media_size(std::uint32_t size);

// The document type of the job that is printing, or that printed last.
int printvar_get_doc_type(DOCTYPE *type);
void printvar_set_doc_type(DOCTYPE type);

// Puts the settings in the place of what the page leaves open or gets wrong, and fills in `paper`.
void printvar_complete_page(PAGE_DATA &page);

// Loads the settings and the page counters, and registers their OIDs.
void printvar_init();
