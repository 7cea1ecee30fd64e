/*
 * Turns the user's choices into a copy_plan, and a plan into the scanner's settings and the
 * sheet's size in dots. copy_make_plan() works in a fixed order, because later steps read or
 * overwrite what earlier ones wrote: quality, poster, paper and density by kind, resize, and then
 * the choice between feeder and glass. copy_make_scanvar() finds the quality's row again through
 * the plan and returns settings that the caller must delete, or null. Nothing is remembered
 * between calls, but the plan also depends on the feeder's paper sensor and the printer's own
 * settings.
 */
#include "common/copy/application/copy_setup.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/copy/application/copy_bands.h"
#include "common/copy/application/copy_log.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_scales.h"
#include "common/pages/settings/printvar.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/system/platform/platform.h"

namespace {

// --- what each quality means

struct quality_row {
    // The key that row_of() looks for.
    copy_quality_t chosen;
    // Differs from the chosen one for film alone, which is recorded as a picture.
    copy_quality_t recorded;   // for the page's copied_page
    scanvar *(*make_mono)();   // null: always scanned in colour
    scanvar *(*make_color)();  // null: never
    // Where the two resolutions differ, copy_make_plan() makes up for it in the scale: a bill is
    // scanned at 300 and printed at 600, so it is enlarged twice even at 100 %.
    std::uint32_t scan_dpi;
    std::uint32_t print_dpi;
};

// ID cards and bills are scanned in colour and printed in black. The fax qualities are made of the
// fax's settings, but halftoned like all copies.
// clang-format off
constexpr quality_row qualities[] = {
    {copy_quality_auto,      copy_quality_auto,      scanplat_new_mono_copy_mixed_scanvar,
                                                     scanplat_new_color_copy_mixed_scanvar,   300, 300},
    {copy_quality_text,      copy_quality_text,      scanplat_new_mono_copy_text_scanvar,
                                                     scanplat_new_color_copy_text_scanvar,    600, 600},
    {copy_quality_draft,     copy_quality_draft,     scanplat_new_mono_copy_draft_scanvar,
                                                     scanplat_new_color_copy_draft_scanvar,   300, 300},
    {copy_quality_mixed,     copy_quality_mixed,     scanplat_new_mono_copy_mixed_scanvar,
                                                     scanplat_new_color_copy_mixed_scanvar,   600, 600},
    {copy_quality_film,      copy_quality_picture,   scanplat_new_mono_copy_film_scanvar,
                                                     scanplat_new_color_copy_film_scanvar,    600, 600},
    {copy_quality_picture,   copy_quality_picture,   scanplat_new_mono_copy_picture_scanvar,
                                                     scanplat_new_color_copy_picture_scanvar, 600, 600},
    {copy_quality_fax_text,  copy_quality_fax_text,  scanplat_new_fax_text_scanvar,  nullptr, 300, 300},
    {copy_quality_fax_mixed, copy_quality_fax_mixed, scanplat_new_fax_mixed_scanvar, nullptr, 300, 300},
    {copy_quality_id_card,   copy_quality_id_card,   nullptr,
                                                     scanplat_new_smjob_color_scan_scanvar,   300, 300},
    {copy_quality_bill,      copy_quality_bill,      nullptr,
                                                     scanplat_new_smjob_color_scan_scanvar,   300, 600},
};
// clang-format on

// A number that has no row is copied like copy_quality_auto.
const quality_row &row_of(std::uint32_t quality)
{
    // The first row is the fallback, so copy_quality_auto has to stay there.
    auto row = std::ranges::find(qualities, quality, &quality_row::chosen);
    return row == std::end(qualities) ? qualities[0] : *row;
}

// --- how large the image becomes

struct resize_row {
    std::uint8_t code;  // copy_resize_t
    std::uint32_t percentage;
    // Rows that leave out the last two fields put a single image on the sheet.
    copy_layout_t layout = copy_layout_none;
    std::uint8_t images = 1;
};

// Small enough to leave room at the edges: two images at 47 % take 94 % of the original's width,
// three at 32 % and four at 24 % take 96 %.
constexpr resize_row resizes[] = {
    {copy_resize_none, 100},
    {copy_full_page, 91},
    {copy_seventy_percent, 70},
    {copy_resize_2up, 60, copy_layout_2in1, 2},
    {copy_resize_4up, 47, copy_layout_4in1, 4},
    {copy_resize_4up_portrait, 47, copy_layout_4in1, 4},
    {copy_resize_clone_2x2, 47, copy_layout_clone_2x2, 4},
    {copy_resize_clone_3x3, 32, copy_layout_clone_3x3, 9},
    {copy_resize_clone_4x4, 24, copy_layout_clone_4x4, 16},
};

// The panel's layouts stand for copy_resize_2up to copy_resize_clone_4x4, in this order, and
// override the setting.
std::uint8_t resize_code_of(const copy_choice &choice)
{
    // Cards, bills and posters have a size of their own, so neither the panel's layout nor the
    // saved resize counts for them.
    if (choice.kind != copy_kind_normal || copy_poster_of(choice) != copy_poster_none)
        return copy_resize_none;
    // Works by distance from the first code: copy_layout_2in1 gives copy_resize_2up and the layout
    // after it the resize after that. A code added to one range needs its counterpart at the same
    // place in the other.
    if (choice.layout >= copy_layout_2in1 && choice.layout <= copy_layout_clone_4x4)
        return copy_resize_2up + (choice.layout - copy_layout_2in1);
    return choice.conf.resize;
}

void apply_resize(copy_plan &plan, const copy_choice &choice)
{
    plan.resize = resize_code_of(choice);
    // A scale from one paper to another also sets the original's size, which then differs from the
    // sheet's. apply_kind() makes the two equal, so it has to run before this.
    if (const copy_scale *scale = copy_scale_find(plan.resize)) {
        plan.percentage = scale->percentage;
        plan.original = scale->original;
        return;
    }
    auto row = std::ranges::find(resizes, plan.resize, &resize_row::code);
    // A code that neither table knows, such as copy_resize_custom, takes the user's percentage,
    // held within the limits.
    if (row == std::end(resizes)) {
        plan.percentage =
            std::clamp(choice.conf.resize_percentage, copy_min_percentage, copy_max_percentage);
        return;
    }
    plan.percentage = row->percentage;
    plan.copied.layout = row->layout;
    plan.images = row->images;
    // The two codes for four images differ in their order alone: the first always goes down first,
    // the portrait one leaves the plan's default. The other rows follow the user's setting.
    if (plan.resize == copy_resize_4up)
        plan.down_first = true;
    else if (plan.resize != copy_resize_4up_portrait)
        plan.down_first = choice.conf.orientation_2up != 0;
}

// --- the sheets

media_size_t paper_of(std::uint32_t size)
{
    // The printer's default is written over size, so the two checks below apply to it as well: a
    // default of media_folio_alias becomes media_folio.
    if (size == media_size_default)
        printvar_get_default_media_size(&size);
    if (size == media_folio_alias)
        size = media_folio;
    // The result is always a known size, which sheet_dots() relies on when it looks up the
    // dimensions.
    return media_size_is_known(size) ? media_size_t{size} : media_a4;
}

// From the copier's levels to those of the print settings. While toner is saved, all copies are
// light.
std::uint8_t density_of(std::uint32_t brightness)
{
    constexpr std::uint32_t middle = 2;
    // Comes before the level is looked at, so saving toner overrides even a brightness that the
    // user chose.
    if (plat_oem_settings().toner_save)
        return print_density_min;
    // Automatic brightness gives print_density_min + 2. A number above the darkest level counts as
    // the darkest.
    std::uint32_t level =
        brightness == copy_brightness_auto ? middle : std::min(brightness, copy_brightness_darkest);
    return static_cast<std::uint8_t>(print_density_min + level);
}

void apply_kind(copy_plan &plan, const copy_choice &choice)
{
    const CopyConf &conf = choice.conf;
    struct {
        std::uint32_t paper_size, media_type, brightness, copies;
    } chosen[] = {
        {conf.paper_size, conf.media_type, conf.brightness, conf.copies},
        {conf.id_paper_size, conf.id_media_type, conf.id_brightness, conf.id_copies},
        {conf.bill_paper_size, conf.bill_media_type, conf.bill_brightness, conf.bill_copies},
    };
    // The kind is used as the index, so the rows must keep the order of copy_kind_t, and a new
    // kind needs a row here and in quality_by_kind.
    const auto &own = chosen[choice.kind];  // a row for each copy_kind_t
    // The original is taken to be as large as the sheet until apply_resize() finds a scale that
    // says otherwise.
    plan.paper = plan.original = paper_of(own.paper_size);
    plan.paper_type = static_cast<media_type_t>(own.media_type);
    plan.density = density_of(own.brightness);
    plan.copies = own.copies;
}

// Posters, ID cards, bills, and scales and regions of the user's own choice need the glass.
bool comes_from_feeder(const copy_choice &choice, const copy_plan &plan)
{
    // The sensor is asked only on a machine that has a feeder. Poster and resize are read from the
    // plan, so both must be settled before the call.
    return scanplat_has_adf() && adf_get_paper_present() && choice.kind == copy_kind_normal &&
           plan.copied.poster == copy_poster_none && plan.resize < copy_resize_custom;
}

void copy_log_plan(const copy_plan &plan)
{
    COPY_LOG(2, "CPYAPP: Physical paper size %x\n", plan.paper);
    COPY_LOG(2, "copyapp %d/%d  %d/%d\n", plan.percentage, 100, plan.percentage, 100);
    COPY_LOG(2, "copyapp set scan res:%d, scale X:%d/%d, Y:%d/%d\n", plan.scan_dpi,
             plan.scale.x.numer, plan.scale.x.denom, plan.scale.y.numer, plan.scale.y.denom);
}

}  // namespace

copy_poster_t copy_poster_of(const copy_choice &choice)
{
    // A poster layout from the panel goes before the saved setting and is converted by its
    // distance from copy_layout_poster_2x2.
    std::uint8_t poster = choice.layout >= copy_layout_poster_2x2
                              ? copy_poster_2x2 + (choice.layout - copy_layout_poster_2x2)
                              : choice.conf.poster;
    // The range is checked after the conversion, so that a layout beyond the last poster and an
    // odd saved number both end as no poster.
    return choice.kind == copy_kind_normal && poster >= copy_poster_2x2 && poster <= copy_poster_4x4
               ? copy_poster_t{poster}
               : copy_poster_none;
}

copy_plan copy_make_plan(const copy_choice &choice)
{
    const CopyConf &conf = choice.conf;
    // Indexed by kind. Only a normal copy takes the user's quality.
    const std::uint8_t quality_by_kind[] = {conf.quality, copy_quality_id_card, copy_quality_bill};
    const quality_row &row = row_of(quality_by_kind[choice.kind]);
    // Keeps the quality of the row that was found, not the number asked for, so that
    // copy_make_scanvar() gets the same row. A row without a mono maker forces colour and one
    // without a colour maker forces mono, so the maker that is used later is never null.
    copy_plan plan{.quality = row.chosen,
                   .scan_dpi = row.scan_dpi,
                   .is_color =
                       !row.make_mono || (conf.color_mode == COPY_CMODE_COLOR && row.make_color),
                   .print_dpi = row.print_dpi,
                   .collate = conf.collate != 0};
    // Replaces the whole record, so it must come before poster, layout and feeder are filled in.
    plan.copied = {.kind = choice.kind,
                   .quality = row.recorded,
                   .id_mode = choice.id_mode,
                   .deskew = choice.kind == copy_kind_id_card && choice.deskew};
    plan.copied.poster = copy_poster_of(choice);
    apply_kind(plan, choice);
    apply_resize(plan, choice);
    // Both sides of a card go on one sheet. This follows apply_resize(), which writes the layout
    // and the number of images that belong to the resize code.
    if (choice.kind == copy_kind_id_card) {
        plan.copied.layout = copy_layout_2in1;
        plan.images = 2;
    }
    plan.copied.from_feeder = comes_from_feeder(choice, plan);
    // The user turns documents over only when one image fills a side of the sheet.
    plan.turns_documents =
        conf.manual_duplex && !plan.has_several_images() && plan.copied.poster == copy_poster_none;

    // The scale covers both the percentage and the step between the resolutions. A bill at 100 %
    // gives 60000/30000, reduced to 2/1; 47 % with 600 dpi on both sides gives 28200/60000,
    // reduced to 47/100.
    fraction scale = fraction_reduce({static_cast<std::int32_t>(plan.percentage * plan.print_dpi),
                                      static_cast<std::int32_t>(100 * plan.scan_dpi)});
    plan.scale = {scale, scale};
    copy_log_plan(plan);
    return plan;
}

scanvar *copy_make_scanvar(const copy_plan &plan)
{
    const quality_row &row = row_of(plan.quality);
    scanvar *sv = (plan.is_color ? row.make_color : row.make_mono)();
    // A maker returns null when no scanvar is to be had; the copy then can't be scanned.
    if (!sv) {
        COPY_LOG(1, "copyapp failed to get scanvars\n");
        return nullptr;
    }
    // Why posters on Letter differ isn't known.
    constexpr std::int32_t row_align_bytes = 128, letter_poster_align_bytes = 64;
    constexpr std::int32_t min_rows_per_buffer = 32;
    bool is_letter_poster = plan.paper == media_letter && plan.copied.poster != copy_poster_none;
    sv->pie_min_rows_per_buffer = min_rows_per_buffer;
    scanvar_set_use_hp(*sv, false);  // the printer halftones
    scanvar_set_pie_row_align(*sv, is_letter_poster ? letter_poster_align_bytes : row_align_bytes);
    // A fax's settings mirror the rows. After this, the feeder as the source mirrors them again.
    scanvar_set_line_rev(*sv, false);
    scanvar_set_document_source(*sv, plan.copied.from_feeder ? SCAN_DOC_ADF : SCAN_DOC_FLATBED);
    scanvar_set_pieout(*sv, plan.is_color ? PIE_PIXEL_RGB : PIE_PIXEL_MONO);
    if (plan.has_several_images())
        scanvar_set_pic_bpp(*sv, 8);  // half the usual depth, which needs half the memory
    // Stops at the first setting that is refused. The area comes last because copy_scan_area() is
    // given the scanvar with resolution and scale already in it.
    if (scanvar_set_dpi(*sv, plan.scan_dpi) != SCANERR_NONE ||
        scanvar_set_xyscale(*sv, plan.scale) != SCANERR_NONE ||
        scanvar_set_area(*sv, copy_scan_area(plan, *sv)) != SCANERR_NONE)
        scanvar_delete(sv);  // which makes it null
    return sv;
}

// The part of the sheet that images are laid out on. The margins are taken off the width only; the
// height is fitted to whole bands instead.
media_dims copy_plan::sheet_dots() const
{
    // On ID cards' sheets about as much as can be printed, in whole bands.
    constexpr std::uint32_t letter_id_rows = 6400, a5_id_rows = 4800, id_rows = 6784;
    // In this mode a card is laid out for A5, whatever paper was chosen.
    bool is_a5_card = copied.kind == copy_kind_id_card && copied.id_mode == copy_id_mode_a5;
    media_dims dots = media_size_find(is_a5_card ? media_a5 : paper)->dims;
    dots = {media_to_dots(dots.width) - 2 * print_margin_dots, media_to_dots(dots.height)};
    dots.height = copy_round_to_bands(dots.height);
    // Replaces the height that was just rounded, while the width stays that of the paper. A card
    // on Letter gets 6400 rows, but 4800 in A5 mode or on A5 paper; other papers get 6784.
    if (copied.kind == copy_kind_id_card)
        dots.height = is_a5_card || paper == media_a5 ? a5_id_rows
                      : paper == media_letter         ? letter_id_rows
                                                      : id_rows;
    return dots;
}
