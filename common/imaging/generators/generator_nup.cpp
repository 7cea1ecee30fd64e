// generator_nup.cpp: the generator that lays several images on one sheet: 2 to 16 pages, one page
// again and again, or the sides of an ID card. Other pages are passed on as they come.
//
// The sheet goes out when its last cell is filled, or when the job ends.
//
// A second generator lays out the cards that the ID-card correction generator has found. No job
// class names it.
#include <algorithm>
#include <utility>

#include "common/imaging/generators/dots_buffers.h"
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"
#include "common/imaging/generators/nup_layout.h"
#include "common/pages/job/print_job_api.h"
#include "common/pages/modes/print_mode.h"

namespace {

constexpr generator_identity identity{.module = GEN_NUP_ID,
                                      .resource = resource_nup,
                                      .log_prefix = "GENUP",
                                      .queue_name = "gen_nup",
                                      .queue_depth = 10,
                                      .thread_name = "tGenNUp",
                                      .task_name = "gen_nup_task",
                                      .stack_size = 8192};

constexpr generator_identity id_up_identity{.module = GEN_ID_UP_ID,
                                            .resource = resource_id_up,
                                            .log_prefix = "GEN_ID_UP",
                                            .queue_name = "gen_id_up",
                                            .queue_depth = 20,
                                            .thread_name = "tGenIDUp",
                                            .task_name = "gen_id_up_task",
                                            .stack_size = 8192,
                                            .priority = 20};

bool is_id_card(const PAGE_DATA &page)
{
    return page.nup.id_card_layout != id_card_none;
}

// The copier marks no side of an ID card as the last one, so its sheet goes out at the job's end.
bool completes_sheet(const PAGE_DATA &page, std::uint32_t cells_filled)
{
    if (is_id_card(page))
        return page.nup.id_card_layout == id_card_last_side;
    return page.copied.is_clone() || cells_filled >= page.nup.images;
}

// A sheet's bands, which are sent as they are.
class nup_sheet {
public:
    ~nup_sheet()
    {
        while (take_band()) {
        }
    }
    // A white sheet. Returns false when memory is short.
    bool make(std::uint32_t width, std::uint32_t height, std::uint32_t depth);
    // The image is turned already.
    void lay(const dots &image, nup_pos_t position);
    // From the top; null when none is left.
    band_owner take_band();
    std::uint32_t depth() const { return bands_->plane.geometry.bits_per_pixel; }

    page_owner page;  // of the image that came last
    std::uint32_t cells_filled = 0;
    bool all_cards_found = true;

private:
    plane_node *bands_ = nullptr;
};

bool nup_sheet::make(std::uint32_t width, std::uint32_t height, std::uint32_t depth)
{
    plane_node **end = &bands_;
    for (std::uint32_t top = 0; top < height; top += sheet_band_rows) {
        std::uint32_t rows = std::min(sheet_band_rows, height - top);
        owned_dots white = make_dots(width, rows, depth);
        if (!white.buffer)
            return false;
        std::fill_n(white.view.data, white.view.size(), std::byte{0});
        band_owner band = make_dots_band(std::move(white), top + rows == height);
        if (!band)
            return false;
        *end = band.release();
        end = &(*end)->next;
    }
    return true;
}

void nup_sheet::lay(const dots &image, nup_pos_t position)
{
    for (plane_node *band = bands_; band; band = band->next) {
        dots_lay_over(dots_of_band(band->plane), image, position.x, position.y);
        position.y -= static_cast<std::int32_t>(band->plane.geometry.rows);
    }
}

band_owner nup_sheet::take_band()
{
    band_owner first{bands_};
    if (first)
        bands_ = std::exchange(first->next, nullptr);
    return first;
}

class nup_generator : public generator {
public:
    explicit nup_generator(const generator_identity &who = identity) : generator{who} {}

protected:
    // `all_found`: on each side up to this one, the card was found.
    virtual nup_pos_t place_card(const PAGE_DATA &page, std::uint32_t side, bool all_found) const
    {
        return calc_id_card_position(page, side, all_found);
    }

private:
    bool takes_over(const PAGE_DATA &page) const override
    {
        return page.nup.images > 1 || is_id_card(page);
    }
    bool transform(band_owner band) override;
    bool finish_page(page_owner page) override;
    bool finish_job() override;
    void release_page() override { image_.take(); }
    void release_job() override { sheet_.reset(); }

    bool gen_nup_compose_page(const PAGE_DATA &page);
    bool gen_nup_send_sheet();

    dots_collector image_;
    mem_owner<nup_sheet> sheet_;
};

bool nup_generator::transform(band_owner band)
{
    return takes_over(page()) ? image_.append(page(), band->plane) : send(std::move(band));
}

bool nup_generator::finish_page(page_owner page)
{
    if (!sheet_) {
        sheet_.reset(new (print_mlimiter()) nup_sheet);
        std::uint32_t depth =
            image_.is_empty() ? page->print_mode->output_bpp : image_.view().depth;
        if (!sheet_ || !sheet_->make(page->nup.sheet_width, page->nup.sheet_height, depth))
            return false;
    }
    sheet_->all_cards_found &= page->copied.card_was_found;
    if (!image_.is_empty() && !gen_nup_compose_page(*page))
        return false;
    ++sheet_->cells_filled;
    const bool is_full = completes_sheet(*page, sheet_->cells_filled);
    // The trace says "clone" for every sheet, and "clone setting" for real clones.
    GEN_TRACE(page->copied.is_clone()
                  ? "GENUP: clone setting, nup_page_count=%d,nup_pages_wanted=%d\n"
                  : "GENUP: clone, nup_page_count=%d,nup_pages_wanted=%d\n",
              sheet_->cells_filled, page->nup.images);
    sheet_->page = std::move(page);
    if (!is_full)
        return true;
    GEN_TRACE("GENUP: Sending page from MSG_JOBPAGEEND\n");
    return gen_nup_send_sheet();
}

bool nup_generator::finish_job()
{
    if (!sheet_)
        return true;
    GEN_TRACE("GENUP: Sending page from MSG_JOBEND\n");
    return gen_nup_send_sheet();
}

// Turns the image, enlarges it when it has fewer dots an inch than the sheet, and lays it into its
// cell, or into all cells.
bool nup_generator::gen_nup_compose_page(const PAGE_DATA &page)
{
    const std::uint32_t cell = sheet_->cells_filled + 1;
    nup_pos_t position = is_id_card(page) ? place_card(page, cell, sheet_->all_cards_found)
                                          : calc_nup_image_position(page, cell);
    owned_dots image = image_.take();
    const std::uint32_t depth = image.view.depth;
    if (position.quarters != 0) {
        const std::uint32_t width = image.view.width, rows = image.view.rows;
        bool is_on_side = position.quarters % 2 != 0;
        GEN_TRACE(is_on_side ? "GENUP: rotate color %d data:%p xdim:%d ydim:%d\n"
                             : "GENUP: 180rotate color %d data:%p xdim:%d ydim:%d\n",
                  COLOR_BLACK, image.view.data, width, rows);
        owned_dots turned = make_dots(is_on_side ? rows : width, is_on_side ? width : rows, depth);
        if (!turned.buffer)
            return false;
        dots_turn(image.view, position.quarters, turned.view);
        image = std::move(turned);
    }
    const print_mode_t &mode = *page.print_mode;
    std::uint32_t factor = mode.out_res_x / mode.in_res_x / mode.horizontal_factor;
    if (factor > 1) {
        owned_dots enlarged = make_dots(image.view.width * factor, image.view.rows * factor, depth);
        if (!enlarged.buffer)
            return false;
        dots_enlarge(image.view, factor, 0, 0, enlarged.view);
        image = std::move(enlarged);
    }
    sheet_->lay(image.view, position);
    if (page.copied.is_clone()) {
        for (std::uint32_t next = cell + 1; next <= page.nup.images; ++next)
            sheet_->lay(image.view, calc_nup_image_position(page, next));
    }
    return true;
}

bool nup_generator::gen_nup_send_sheet()
{
    mem_owner<nup_sheet> sheet = std::move(sheet_);
    PAGE_DATA &page = *sheet->page;
    page.RESOLUTION_X = page.RESOLUTION_Y = print_dots_per_inch;
    page.VIDEO_X = page.image_width = page.nup.sheet_width;
    page.VIDEO_Y = page.RASTER_Y = page.nup.sheet_height;
    page.VIDEO_BPP = static_cast<std::uint16_t>(sheet->depth());
    page.RASTER_X = page.VIDEO_X * page.VIDEO_BPP;
    GEN_TRACE("GENUP: Resetting print mode\n");
    print_mode_update(&page);

    GEN_TRACE("GENUP: Send MSG_JOBPAGESTART\n");
    if (!begin_sheet(std::move(sheet->page)))
        return false;
    while (band_owner band = sheet->take_band())
        send(std::move(band));
    GEN_TRACE("GENUP: Send MSG_JOBPAGEEND\n");
    end_sheet();
    return true;
}

class id_up_generator final : public nup_generator {
public:
    id_up_generator() : nup_generator{id_up_identity} {}

private:
    nup_pos_t place_card(const PAGE_DATA &page, std::uint32_t side, bool all_found) const override
    {
        return calc_id_up_position(page, side, all_found);
    }
};

}  // namespace

int gen_id_up_init()
{
    start_generator<id_up_generator>();
    return 0;
}

int gen_nup_init()
{
    start_generator<nup_generator>();
    return 0;
}
