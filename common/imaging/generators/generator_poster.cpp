// generator_poster.cpp: the generator that enlarges a page over 2 by 2, 3 by 3 or 4 by 4 sheets,
// which side by side make a poster. They go out column by column, each from the top.
//
// The page alone is held. Each band of a sheet is enlarged when it is sent.
#include <algorithm>
#include <utility>

#include "common/imaging/generators/dots_buffers.h"
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"
#include "common/pages/job/print_job_api.h"

namespace {

constexpr generator_identity identity{.module = GEN_POSTER_ID,
                                      .resource = resource_poster,
                                      .log_prefix = "GEN_POSTER",
                                      .queue_name = "gen_poster_copy",
                                      .queue_depth = 20,
                                      .thread_name = "tGenPoster",
                                      .task_name = "gen_poster_task",
                                      .stack_size = 8192,
                                      .priority = 20};

std::uint32_t factor_of(copy_poster_t poster)
{
    switch (poster) {
    case copy_poster_2x2:
        return 2;
    case copy_poster_3x3:
        return 3;
    case copy_poster_4x4:
        return 4;
    default:
        return 1;
    }
}

class poster_generator final : public generator {
public:
    poster_generator() : generator{identity} {}

private:
    bool takes_over(const PAGE_DATA &page) const override
    {
        return factor_of(page.copied.poster) > 1;
    }
    bool transform(band_owner band) override;
    bool finish_page(page_owner page) override;
    void release_page() override { image_.take(); }

    bool send_part(page_owner page, const dots &image, std::uint32_t left, std::uint32_t top);

    dots_collector image_;
};

bool poster_generator::transform(band_owner band)
{
    return takes_over(page()) ? image_.append(page(), band->plane) : send(std::move(band));
}

bool poster_generator::finish_page(page_owner page)
{
    dots image = image_.view();
    const std::uint32_t factor = factor_of(page->copied.poster);
    if (image_.is_empty())
        return true;
    // Rows that the engine cuts off would be missing where the sheets join.
    if (const media_size_row *paper = media_size_find(page->media_size))
        image.rows =
            std::min(image.rows, media_to_dots(paper->dims.height) - 2 * print_margin_dots);
    GEN_TRACE("---cur_mode=%d, cur_quality=%d-----\n", page->copied.poster, page->copied.quality);
    GEN_TRACE("------------page_num=%d-----------\n", factor * factor);
    for (std::uint32_t part = 0; part < factor * factor; ++part) {
        GEN_TRACE("%s cur_id=%d\n", __func__, part);
        page_owner sheet{page_data_duplicate(print_mlimiter(), *page)};
        if (!sheet || !send_part(std::move(sheet), image, part / factor * image.width,
                                 part % factor * image.rows))
            return false;
    }
    return true;
}

// The part has the size of the whole image.
bool poster_generator::send_part(page_owner page, const dots &image, std::uint32_t left,
                                 std::uint32_t top)
{
    std::uint32_t factor = factor_of(page->copied.poster);
    if (!begin_sheet(std::move(page)))
        return false;
    for (std::uint32_t y = 0; y < image.rows; y += sheet_band_rows) {
        std::uint32_t rows = std::min(sheet_band_rows, image.rows - y);
        owned_dots part = make_dots(image.width, rows, image.depth);
        if (!part.buffer)
            return false;
        dots_enlarge(image, factor, left, top + y, part.view);
        band_owner band = make_dots_band(std::move(part), y + rows == image.rows);
        if (!band)
            return false;
        send(std::move(band));
    }
    end_sheet();
    return true;
}

}  // namespace

int gen_poster_init()
{
    start_generator<poster_generator>();
    return 0;
}
