// copy_area.cpp: which part of the glass, or of the feeder's sheet, is scanned. All lengths are in
// hundredths of an inch.
#include <algorithm>

#include "common/copy/application/copy_log.h"
#include "common/copy/application/copy_setup.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"

namespace {

// The area is this much smaller than the sheet. On the glass, what lies before flatbed_corner() is
// left out as well.
constexpr std::int32_t unprinted_width = 24, unprinted_height = 12;
constexpr std::int32_t longest_on_glass = 1170;

struct extent {
    std::int32_t width, height;
};

extent paper_extent(media_size_t size)
{
    media_dims dims = media_size_find(size)->dims;
    return {media_to_hundredths_of_an_inch(dims.width),
            media_to_hundredths_of_an_inch(dims.height)};
}

// How far the print's first dot lies from the sheet's left and top edge.
std::int32_t left_margin_of(copy_kind_t kind)
{
    constexpr std::int32_t margins[] = {15, 12, 17};  // of a normal copy, an ID card and a bill
    return margins[kind];
}
constexpr std::int32_t top_margin = 17;

struct corner {
    std::int32_t left = 0, top = 0;
};

corner flatbed_corner(const copy_plan &plan, const scanvar &sv)
{
    scan_flatbed_margins margins;
    if (scanmech_get_fb_margins(scanvar_get_hw_dpi(sv).horizontal, sv.cmode, margins) !=
        SCANERR_NONE)
        return {};
    COPY_LOG(3, "scan FB margins- left:%d top:%d\n", margins.left_margin_hinches_x,
             margins.top_margin_hinches_y);
    corner start{margins.left_margin_hinches_x + left_margin_of(plan.copied.kind),
                 margins.top_margin_hinches_y + top_margin};
    COPY_LOG(3, "FINAL!!!!! FB margins- left:%d top:%d\n", start.left, start.top);
    return start;
}

// Cards that will be straightened may lie anywhere on half of the sheet. Others lie at the corner,
// and the area is as large as a card's place on the copy: `scanned_areas` in nup_layout.cpp must
// fit. The numbers don't follow from the paper and the margins above; their origin isn't known.
extent card_extent(const copy_plan &plan)
{
    bool is_letter = plan.original == media_letter;
    std::int32_t width = paper_extent(plan.original).width - unprinted_width;
    if (plan.copied.deskew)
        return {is_letter ? 819 : 795, 570};
    switch (plan.copied.id_mode) {
    case copy_id_mode_full:
        return {width, is_letter ? 526 : 560};
    case copy_id_mode_half:
        return {width, is_letter ? 262 : 270};
    case copy_id_mode_a5:
        return {400, 340};
    default:  // side by side
        return is_letter ? extent{410, 375} : extent{400, 400};
    }
}

scan_rectangle flatbed_area(const copy_plan &plan, const scanvar &sv)
{
    corner start = flatbed_corner(plan, sv);
    if (plan.copied.kind == copy_kind_id_card) {
        extent card = card_extent(plan);
        return {start.left, start.top, card.width, card.height};
    }
    auto room_on = [&](media_size_t size) {
        extent paper = paper_extent(size);
        return extent{paper.width - unprinted_width - start.left,
                      paper.height - unprinted_height - start.top};
    };
    extent original = room_on(plan.original);
    original.height = std::min(original.height, longest_on_glass - start.top);
    if (plan.has_several_images())
        return {start.left, start.top, original.width, original.height};
    // No more than fits on the paper.
    auto percentage = static_cast<std::int32_t>(plan.percentage);
    extent paper = room_on(plan.paper);
    return {start.left, start.top, std::min(original.width, paper.width * 100 / percentage),
            std::min(original.height, paper.height * 100 / percentage)};
}

scan_rectangle feeder_area(const copy_plan &plan, const scanvar &sv)
{
    // Corrections for this feeder: of its sensor's middle, and at the end of the longest sheet.
    constexpr std::int32_t sensor_shift = 3, sheet_end = 40;
    extent paper = paper_extent(plan.original);
    std::int32_t width = paper.width - unprinted_width, height = paper.height - unprinted_height;
    if (plan.resize == copy_resize_none) {
        // The sheets may be longer than the copy's paper: the feeder notices where they end.
        std::int32_t on_glass = scanplat_get_max_scan_length(SCAN_DOC_FLATBED) - unprinted_height;
        std::int32_t in_feeder = scanplat_get_max_scan_length(SCAN_DOC_ADF) - sheet_end;
        height = height < on_glass ? on_glass : in_feeder;
    }
    scan_feeder_margins margins;
    scanmech_get_adf_margins(scanvar_get_hw_dpi(sv).horizontal, sv.cmode, margins);
    std::int32_t middle = margins.left_margin_hinches;
    return {std::max(0, middle - width / 2 + sensor_shift), 0, width, height};
}

}  // namespace

scan_rectangle copy_scan_area(const copy_plan &plan, const scanvar &sv)
{
    return plan.copied.from_feeder ? feeder_area(plan, sv) : flatbed_area(plan, sv);
}
