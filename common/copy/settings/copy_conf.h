// copy_conf.h: the copier's settings, and how many pages were copied and scanned.
//
// There are two sets: the saved settings, and the job settings, with which the next copy begins.
// The panel stores a user's choices in the job settings just before it starts a copy. A copy that
// has started keeps its own. Any thread may call.
#pragma once

#include <cstdint>

#include "common/pages/job/copied_page.h"
#include "common/pages/media/media.h"
#include "common/pages/settings/copy_values.h"

constexpr std::uint8_t COPY_CMODE_MONO = 1;
constexpr std::uint8_t COPY_CMODE_COLOR = 2;

constexpr std::uint32_t copy_min_percentage = 25;
constexpr std::uint32_t copy_max_percentage = 400;

// The media types (media_type_t) that can be copied on.
constexpr std::uint32_t copy_min_media_type = 1;
constexpr std::uint32_t copy_max_media_type = 400;

constexpr std::uint8_t copy_usual_tray = 8;  // what "copy inputtray" calls tray 1

enum copy_counter : std::uint8_t {
    copied_pages = 1,
    copied_a5,
    copied_a4_letter,
    copied_legal_folio,
    copied_b5_executive,
    copied_other,
    copy_flatbed_scans,
    copy_feeder_scans,
    all_flatbed_scans,  // for copies and everything else
    all_feeder_scans,
    copy_counter_count,
};
struct pageNumStatic {
    std::uint32_t count[copy_counter_count] = {};  // the first is reserved
};

// Its bytes are what the flash holds. These settings are only stored, and don't change a copy:
// contrast, sharpness, background, tints, `print_quality`, `orientation_4up`, `tray`,
// `print_duplex`, `scan_duplex`, `borderless`, `image_source`, `adf_paper_size` and `region`.
struct CopyConf {
    std::uint32_t brightness = 2;
    std::uint32_t contrast = 6;
    std::uint32_t sharp = 6;
    std::uint8_t quality = copy_quality_auto;   // copy_quality_t
    std::uint8_t color_mode = COPY_CMODE_MONO;  // every start sets it back to this
    std::uint8_t print_quality = 0;
    std::uint8_t reserved_15 = 0;
    std::uint32_t copies = 1;
    std::uint8_t resize = copy_resize_none;  // copy_resize_t
    std::uint8_t orientation_2up = 0;        // 1: landscape
    std::uint8_t orientation_4up = 0;
    std::uint8_t reserved_23 = 0;
    std::uint32_t resize_percentage = 100;
    std::uint16_t media_type = media_type_plain;
    std::uint16_t reserved_30 = 0;
    std::uint32_t paper_size = media_a4;
    std::uint8_t collate = 0;
    std::uint8_t poster = copy_poster_none;  // copy_poster_t
    std::uint8_t manual_duplex = 0;
    std::uint8_t tray = copy_usual_tray;
    std::uint8_t print_duplex = 0;
    std::uint8_t scan_duplex = 0;
    std::uint8_t borderless = 0;
    std::uint8_t reserved_43 = 0;
    struct {
        std::uint32_t x = 0, y = 0, width = 0, height = 0;
    } region;
    std::uint32_t tint_red = 6;
    std::uint32_t tint_blue = 6;
    std::uint32_t tint_green = 6;
    std::uint32_t background = 6;
    std::uint8_t reserved_76[12] = {};
    std::uint32_t id_brightness = 2;
    std::uint32_t id_copies = 1;
    std::uint16_t id_media_type = media_type_plain;
    std::uint16_t reserved_98 = 0;
    std::uint32_t id_paper_size = media_a4;
    std::uint8_t auto_deskew = 1;
    std::uint8_t reserved_105[3] = {};
    std::uint32_t bill_brightness = 2;
    std::uint32_t bill_copies = 1;
    std::uint16_t bill_media_type = media_type_plain;
    std::uint16_t reserved_118 = 0;
    std::uint32_t bill_paper_size = media_a4;
    std::uint32_t image_source = 0;  // 1: the feeder
    std::uint32_t adf_paper_size = media_a4;
    // The getters fill them in as they are now. The flash has those of the last save.
    pageNumStatic counters;
};
static_assert(sizeof(CopyConf) == 176);

// --- whole records

CopyConf copyapp_nvram_get_saved_copy_conf();
CopyConf copyapp_nvram_get_job_copy_conf();
// Makes the saved settings the job settings, and returns them.
CopyConf copyapp_nvram_get_copy_conf();
// The next two return false, and change nothing, for settings that can't be copied with. The
// counters in the record are ignored. The first sets the job settings only, the second both sets.
bool copyapp_nvram_set_job_copy_conf(const CopyConf &conf);
bool copyapp_nvram_set_copy_conf(const CopyConf &conf);
CopyConf copyapp_init_settings();  // the defaults

// --- single settings. Each of these saves one, and makes the saved settings the job settings.
// False: the value is out of range, and nothing has changed.

#define COPY_SETTING(setter, field, least, most) bool setter(std::uint32_t value);
#define COPY_PAPER(setter, field) bool setter(std::uint32_t media_size);
#include "common/copy/settings/copy_settings.def"

// Saves the quality even if the colour mode is out of range.
bool copyapp_nvram_set_quality_and_color(std::uint32_t quality, std::uint32_t color_mode);
// The percentage counts with copy_resize_custom only.
bool copyapp_nvram_set_resize(std::uint8_t code, std::uint32_t percentage);
void copyapp_nvram_set_orientation(std::uint8_t landscape);
void copyapp_nvram_set_color_tint(std::uint32_t red, std::uint32_t green, std::uint32_t blue);

// --- counters

pageNumStatic copyapp_get_fp_copy_counts();
// Adds originals that were scanned for a copy.
void copyapp_count_copy_scans(std::uint32_t flatbed, std::uint32_t feeder);
std::uint32_t copyapp_get_total_copy_pages();
std::uint32_t copyapp_get_copy_flatbed_scans();
// The scans on the glass that were not for copies.
std::uint32_t copyapp_get_scan_only_flatbed_scans();

// Loads settings and counters, and registers their OIDs.
void copyapp_init_copy_config();
