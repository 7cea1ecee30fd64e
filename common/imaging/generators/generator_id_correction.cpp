// generator_id_correction.cpp: the generator that finds an ID card on a page that is halftoned with
// 2 bits already. The card alone goes on, as one band; without a card, the page does. No job class
// (common/system/jobs/job_classes.cpp) names this generator, so no job uses it.
#include <algorithm>
#include <utility>

#include "common/imaging/generators/card_search.h"
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"

namespace {

constexpr generator_identity identity{.module = GEN_IDCORRECTION_ID,
                                      .resource = resource_id_correction,
                                      .log_prefix = "GEN_IDCORRECTION",
                                      .queue_name = "gen_id_copy",
                                      .queue_depth = 20,
                                      .thread_name = "tGenIDCopy",
                                      .task_name = "gen_id_correction_task",
                                      .stack_size = 8192,
                                      .priority = 20};

constexpr std::uint32_t most_rows = 1712;  // the rows below them are dropped
constexpr std::uint32_t packed_depth = 2;

// These two convert between 2 and 8 bits a pixel. Without memory, the result has no buffer.
owned_dots agd_expand_to_grey(const dots &packed)
{
    constexpr unsigned step = 255 / 3;
    owned_dots grey = make_dots(packed.width, packed.rows, 8);
    for (std::uint32_t y = 0; grey.buffer && y < packed.rows; ++y) {
        const std::byte *from = packed.data + y * packed.row_bytes;
        std::byte *to = grey.view.data + y * grey.view.row_bytes;
        for (std::uint32_t x = 0; x < packed.width; ++x)
            to[x] =
                std::byte((std::to_integer<unsigned>(from[x / 4]) >> (6 - x % 4 * 2) & 3) * step);
    }
    return grey;
}

owned_dots agd_pack(const dots &grey)
{
    // The least grey of the dots 1, 2 and 3.
    constexpr std::byte levels[] = {std::byte{64}, std::byte{129}, std::byte{197}};
    owned_dots packed = make_dots(grey.width, grey.rows, packed_depth);
    if (!packed.buffer)
        return packed;
    std::fill_n(packed.view.data, packed.view.size(), std::byte{0});
    for (std::uint32_t y = 0; y < grey.rows; ++y) {
        const std::byte *from = grey.data + y * grey.row_bytes;
        std::byte *to = packed.view.data + y * packed.view.row_bytes;
        for (std::uint32_t x = 0; x < grey.width; ++x) {
            auto level = std::ranges::upper_bound(levels, from[x]) - levels;
            to[x / 4] |= std::byte(level << (6 - x % 4 * 2));
        }
    }
    return packed;
}

class id_correction_generator final : public generator {
public:
    id_correction_generator() : generator{identity} {}

private:
    bool corrects() const { return page().copied.quality == copy_quality_id_card; }
    bool transform(band_owner band) override;
    bool end_plane() override;
    void release_page() override { image_.take(); }

    dots_collector image_;
};

bool id_correction_generator::transform(band_owner band)
{
    if (!corrects() || band->plane.geometry.bits_per_pixel != packed_depth)
        return send(std::move(band));
    return image_.append(page(), band->plane);
}

bool id_correction_generator::end_plane()
{
    if (image_.is_empty())
        return true;
    owned_dots image = image_.take();
    image.view.rows = std::min(image.view.rows, most_rows);
    owned_dots grey = agd_expand_to_grey(image.view);
    if (!grey.buffer)
        return false;
    found_card card;
    page().copied.card_was_found =
        find_card(grey.view, card_rules_for_2_bits, page().copied.id_mode, card);
    if (page().copied.card_was_found) {
        image = agd_pack(card.image.view);
        if (!image.buffer)
            return false;
    }
    return send(make_dots_band(std::move(image), true));
}

}  // namespace

int gen_id_correction_init()
{
    start_generator<id_correction_generator>();
    return 0;
}
