// copy_setup.h: what a user's choices mean for the scan and for the sheets.
#pragma once

#include "common/copy/settings/copy_conf.h"
#include "common/scan/settings/scanvar.h"

struct copy_choice {
    CopyConf conf;
    copy_kind_t kind = copy_kind_normal;
    std::uint8_t layout = copy_layout_none;  // or a copy_panel_layout
    copy_id_mode_t id_mode = copy_id_mode_full;
    bool deskew = false;
};

struct copy_plan {
    copied_page copied;  // for the record of each page

    // --- the scan
    copy_quality_t quality = copy_quality_auto;  // as chosen; `copied` has what follows from it
    std::uint32_t scan_dpi = 0;
    // From scanned dots to printed ones: the user's percentage, and the step from one resolution to
    // the other.
    scan_scale scale{};
    std::uint32_t percentage = 100;
    media_size_t original = media_size_default;  // the paper that is scanned
    std::uint8_t resize = copy_resize_none;      // copy_resize_t
    bool is_color = false;

    // --- the sheets
    std::uint32_t print_dpi = 0;
    media_size_t paper = media_size_default;
    media_type_t paper_type = media_type_default;
    std::uint8_t density = 0;  // print_density_min to print_density_max
    std::uint32_t copies = 1;
    bool collate = false;
    bool turns_documents = false;  // manual duplex
    std::uint32_t images = 1;      // on a sheet
    bool down_first = false;       // else the images lie across first

    bool has_several_images() const { return images > 1; }
    // The size of a sheet in 600 dpi, the resolution of all sheets, without the margins at its
    // sides.
    media_dims sheet_dots() const;
};

// The poster that the panel's layout or else the setting asks for. Only normal copies can be
// posters.
copy_poster_t copy_poster_of(const copy_choice &choice);

copy_plan copy_make_plan(const copy_choice &choice);

// The settings for the scan manager, to be deleted by the caller or by scan_client::start(). Null:
// none can be made.
scanvar *copy_make_scanvar(const copy_plan &plan);

// The part of the original that is scanned, in hundredths of an inch.
scan_rectangle copy_scan_area(const copy_plan &plan, const scanvar &sv);
