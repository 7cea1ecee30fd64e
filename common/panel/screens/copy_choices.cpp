#include "common/panel/screens/copy_choices.h"

#include <algorithm>
#include <iterator>

#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_scales.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/screen.h"
#include "common/panel/system_interface/ui_sys_copy.h"
#include "common/scan/mechanism/adf_sensors.h"

copy_choices_t copy_choices;

namespace {

struct layout_row {
    std::uint8_t layout;  // as in copy_choices_t
    bool is_poster;
    std::uint8_t code;         // for copyapp_set_layout_resize()
    std::uint16_t percentage;  // for the display
};

// Chosen at the panel, copy_resize_4up is across first, and copy_resize_4up_portrait down first. In
// the copier's settings it is the other way round.
constexpr layout_row layouts[] = {
    {0, false, copy_layout_none, 100},
    {copy_resize_2up, false, copy_layout_2in1, 70},
    {copy_resize_4up_portrait, false, copy_layout_4in1, 50},
    {copy_resize_4up, false, copy_layout_4in1_across_first, 50},
    {copy_resize_clone_2x2, false, copy_layout_clone_2x2, 50},
    {copy_resize_clone_3x3, false, copy_layout_clone_3x3, 33},
    {copy_resize_clone_4x4, false, copy_layout_clone_4x4, 25},
    {copy_poster_2x2, true, copy_layout_poster_2x2, 200},
    {copy_poster_3x3, true, copy_layout_poster_3x3, 300},
    {copy_poster_4x4, true, copy_layout_poster_4x4, 400},
};

const layout_row &layout_of(std::uint8_t layout)
{
    auto row = std::ranges::find(layouts, layout, &layout_row::layout);
    return row == std::end(layouts) ? layouts[0] : *row;
}

// The glass is too short for these.
bool has_long_paper(const CopyConf &conf)
{
    constexpr std::uint32_t long_papers[] = {media_legal, media_folio, media_folio_alias};
    return std::ranges::find(long_papers, conf.paper_size) != std::end(long_papers);
}

// The glass holds one page at a time.
bool needs_feeder(const CopyConf &conf)
{
    return conf.collate || conf.manual_duplex || has_long_paper(conf);
}

void reset_zoom()
{
    copy_choices.conf.resize = copy_resize_none;
    copy_choices.conf.resize_percentage = 100;
}

bool store_zoom_and_paper()
{
    const CopyConf &chosen = copy_choices.conf;
    CopyConf stored = copyapp_nvram_get_saved_copy_conf();
    stored.resize = chosen.resize;
    stored.resize_percentage = chosen.resize_percentage;
    stored.paper_size = chosen.paper_size;
    return copyapp_nvram_set_copy_conf(stored);
}

void use_automatic_quality()
{
    copy_choices.conf.quality = copy_quality_auto;
    copyapp_nvram_set_quality(copy_quality_auto);
}

void start_copies()
{
    const copy_choices_t &choices = copy_choices;
    const layout_row &layout = layout_of(choices.layout);
    bool is_card = choices.kind == copy_kind_id_card;
    CopyConf conf = choices.conf;
    conf.copies = conf.id_copies = conf.bill_copies = choices.copies;
    conf.poster = layout.is_poster ? choices.layout : std::uint8_t{copy_poster_none};

    copyapp_set_copy_kind(choices.kind);
    copyapp_set_layout_resize(is_card ? std::uint8_t{copy_layout_2in1} : layout.code);
    copyapp_set_id_copy_mode(choices.id_mode);
    LOG_LINE(panel_log_id, LOG_NOTICE, "CP_START:kind:%d,layout:%d,percent:%d,copies:%d\n",
             choices.kind, choices.layout, copy_zoom_percentage(), choices.copies);
    if (is_card)
        ui_sys_copy_copyid_jobstart(conf);
    else
        ui_sys_copy_startjob(conf);
}

}  // namespace

void copy_choices_reset(copy_kind_t kind)
{
    copy_choices = {
        .kind = kind, .conf = copyapp_nvram_get_saved_copy_conf(), .id_mode = copy_choices.id_mode};
    if (copy_choices.id_mode == copy_id_mode_a5)
        copy_choices.conf.id_paper_size = media_a5;
    copy_choices.conf.collate = 0;
    copy_choices.conf.manual_duplex = 0;
    // Long paper needs the feeder. The panel never stores it with a zoom that needs the glass, but
    // hosts can.
    const std::uint8_t resize = copy_choices.conf.resize;
    bool needs_glass = resize == copy_resize_custom || resize == copy_resize_region;
    if (kind != copy_kind_normal || (needs_glass && has_long_paper(copy_choices.conf)))
        reset_zoom();
}

void copy_choose_zoom(std::uint8_t resize, std::uint32_t percentage, std::uint32_t paper_size)
{
    copy_choices.conf.resize = resize;
    copy_choices.conf.resize_percentage = percentage;
    copy_choose_paper(paper_size);
}

bool copy_choose_paper(std::uint32_t paper_size)
{
    copy_choices.conf.paper_size = paper_size;
    return store_zoom_and_paper();
}

void copy_choose_layout(std::uint8_t layout)
{
    CopyConf &conf = copy_choices.conf;
    bool had_layout = copy_choices.layout != 0;
    copy_choices.layout = layout;
    if (layout == 0 && !had_layout)
        return;
    reset_zoom();
    if (layout == 0) {
        store_zoom_and_paper();
        return;
    }
    conf.collate = 0;
    conf.manual_duplex = 0;
    if (layout_of(layout).is_poster)
        use_automatic_quality();
    if (conf.paper_size != media_a4 && conf.paper_size != media_letter)
        copy_choose_paper(media_a4);
}

void copy_choose_collate(bool on)
{
    CopyConf &conf = copy_choices.conf;
    conf.collate = on;
    if (!on)
        return;
    use_automatic_quality();
    conf.manual_duplex = 0;
    copy_choices.layout = 0;
    if (conf.resize == copy_resize_custom)
        reset_zoom();
}

void copy_choose_manual_duplex(bool on)
{
    CopyConf &conf = copy_choices.conf;
    conf.manual_duplex = on;
    if (!on)
        return;
    conf.collate = 0;
    copy_choices.layout = 0;
    if (conf.resize == copy_resize_custom)
        reset_zoom();
}

unsigned copy_zoom_percentage()
{
    if (copy_choices.layout != 0)
        return layout_of(copy_choices.layout).percentage;
    const copy_scale *scale = copy_scale_find(copy_choices.conf.resize);
    return scale ? scale->shown : copy_choices.conf.resize_percentage;
}

void CP_start()
{
    if (panel_has_job() || warmflg_get() != warmup_done)
        return;
    bool is_normal = copy_choices.kind == copy_kind_normal;
    if (is_normal && needs_feeder(copy_choices.conf) && !adf_get_paper_present())
        panel_inform(panel_text::put_on_feeder);
    else
        start_copies();
}
