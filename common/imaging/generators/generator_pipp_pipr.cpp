// generator_pipp_pipr.cpp: the generator that halftones. Colour strips pass the colour pipeline
// first; then each plane passes the raster pipeline. A second one does the same for ID cards, which
// it straightens between the two.
#include <algorithm>
#include <optional>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/memlog.h"
#include "common/devices/pipr/stages.h"
#include "common/imaging/generators/band_coder.h"
#include "common/imaging/generators/color_separator.h"
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"
#include "common/imaging/generators/id_card_page.h"
#include "common/imaging/generators/image_pipe_cmd.h"
#include "common/imaging/generators/pipe_modes.h"
#include "common/imaging/generators/plane_halftoner.h"
#include "common/pages/job/print_job_api.h"

namespace {

constexpr generator_identity identity{.module = GEN_PIPP_PIPR_ID,
                                      .resource = resource_pipp_pipr,
                                      .log_prefix = "GEN_PIPP_PIPR",
                                      .queue_name = "gen_pipp_pipr",
                                      .queue_depth = 4,
                                      .thread_name = "generator_pipp_pipr",
                                      .task_name = "gen_task",
                                      .stack_size = 4096};

constexpr generator_identity id_card_identity{.module = GEN_PIPP_PIPR_ID_DESKEW_ID,
                                              .resource = resource_id_deskew,
                                              .log_prefix = "GEN_PIPP_PIPR_ID_DESKEW",
                                              .queue_name = "gen_pipp_pipr_id_deskew",
                                              .queue_depth = 4,
                                              .thread_name = "gen_pipp_pipr_id_deskew",
                                              .task_name = "gen_task_id_deskew",
                                              .stack_size = 8192};

// The most lines that the raster pipeline adds at the end of a plane.
constexpr std::uint32_t most_extra_lines = 2;

bool is_packed_color(PLANE_TYPE type)
{
    return type <= PACKED_YCC;
}

bool is_planar(PLANE_TYPE type)
{
    return type >= PLANAR_C;
}

std::uint8_t channel_of(PLANE_TYPE type)
{
    plane_color_t color = is_planar(type) ? color_of(type) : COLOR_BLACK;
    return static_cast<std::uint8_t>(std::ranges::find(channel_colors, color) - channel_colors);
}

class pipp_pipr_generator : public generator {
public:
    explicit pipp_pipr_generator(const generator_identity &who = identity) : generator{who} {}

private:
    // What lasts from the first strip of an image to its last.
    struct image_state {
        image_state(PLANE_TYPE type, std::uint32_t row_bytes) : type{type}, row_bytes{row_bytes} {}

        PLANE_TYPE type;
        std::uint32_t row_bytes;
        color_separator separator{};
        std::optional<plane_halftoner> halftoners[plane_colors];  // by channel
        id_card_page card_page{};
        row_store page_buf{make_page_buffer};  // has room while it collects the image's dots
    };

    void begin_page() override;
    bool transform(band_owner band) override;
    bool end_plane() override;
    void release_page() override { image_.reset(); }

    void begin_image(const PLANED &plane);
    bool pip_proc_strip(buffer_owner buffer, strip rows);
    bool halftone(const strip (&planes)[plane_colors], halftoned_rows (&dots)[plane_colors]);
    bool emit(halftoned_rows dots, plane_color_t color);
    bool send_rows(buffer_owner buffer, strip rows, plane_color_t color);

    const print_mode_t &mode() const { return *page().print_mode; }
    bool has_four_planes() const;
    bool is_from_host() const;
    bool is_kept_for_later_sets() const;
    bool goes_to_engine_as_it_is() const { return is_from_host() && !is_kept_for_later_sets(); }

    std::optional<image_state> image_;
    band_coder coder_;
};

void pipp_pipr_generator::begin_page()
{
    gen_mip_wait_until_idle();
    if (image_pipe_ued_print()) {
        page().DocType = e_COPYPAGE;
        page().RESOLUTION_X = page().RESOLUTION_Y = print_dots_per_inch;
    }
    print_mode_update(&page());
    if (mode().horizontal_factor != 1)
        page().VIDEO_X = print_mode_get_plane_width(&mode());
    image_pipe_note_color_space(mode());
    edger_set_line_width(mode().image_width);
    ued_set_line_width(page().RASTER_X);
}

bool pipp_pipr_generator::transform(band_owner band)
{
    PLANED &plane = band->plane;
    if (!image_)
        begin_image(plane);
    DBG_ASSERT_VALUE(plane.BlockDataType == image_->type, plane.BlockDataType);
    strip rows = strip_of(plane);
    return pip_proc_strip(buffer_owner{std::exchange(plane.big_buffer, nullptr)}, rows);
}

// A source that didn't mark its last band still gets all its rows printed.
bool pipp_pipr_generator::end_plane()
{
    return !image_ || pip_proc_strip(nullptr, {.row_bytes = image_->row_bytes, .is_last = true});
}

// A host's page goes on as one band, if memory for that is at hand and the page isn't coded.
void pipp_pipr_generator::begin_image(const PLANED &plane)
{
    image_.emplace(plane.BlockDataType, plane.geometry.bytes_per_row());
    logger_memlog_printf("CLEARING ACCUMULATOR NOW!\n");
    accum_clear_totals();

    std::uint64_t lines = std::uint64_t{mode().lines_per_page} * mode().vertical_numerator /
                          mode().vertical_denominator;
    std::uint64_t size = (lines + most_extra_lines) * print_mode_get_output_line_bytes(&mode());
    if (goes_to_engine_as_it_is() && !has_four_planes() &&
        std::cmp_less(size, print_mlimiter_get_available()))
        image_->page_buf.reserve(static_cast<std::uint32_t>(size));
}

bool pipp_pipr_generator::pip_proc_strip(buffer_owner buffer, strip rows)
{
    separated_rows input;
    if (!is_packed_color(image_->type))
        input.planes[channel_of(image_->type)] = rows;
    else if (!image_->separator.separate(std::move(buffer), rows, pipe_mode_of(mode().id).pipp,
                                         mode().color_table, input))
        return false;
    if (page().copied.deskew && !has_four_planes()) {
        strip &black = input.planes[black_channel];
        if (!image_->card_page.append(page(), black))
            return false;
        if (!rows.is_last)
            return true;
        black = image_->card_page.gen_process_deskew_strip(page());
    }

    halftoned_rows dots[plane_colors];
    if (!halftone(input.planes, dots))
        return false;
    // Sending may have to wait, so the input is given back first.
    buffer.reset();
    input = {};
    for (unsigned channel = 0; channel < plane_colors; ++channel) {
        if (dots[channel].buffer && !emit(std::move(dots[channel]), channel_colors[channel]))
            return false;
    }
    if (rows.is_last)
        image_.reset();
    return true;
}

bool pipp_pipr_generator::halftone(const strip (&planes)[plane_colors],
                                   halftoned_rows (&dots)[plane_colors])
{
    // Dots that no page buffer collects wait for the engine in their own.
    const bool wait_for_engine = goes_to_engine_as_it_is() && !image_->page_buf.has_room(1);
    raster_pipe pipe;
    gen_set_image_pipe_mode(pipe, mode());
    for (std::uint8_t channel = 0; channel < plane_colors; ++channel) {
        if (!has_four_planes() && channel != channel_of(image_->type))
            continue;
        std::optional<plane_halftoner> &halftoner = image_->halftoners[channel];
        if (!halftoner)
            halftoner.emplace(page(), channel,
                              wait_for_engine ? make_page_buffer : make_dma_buffer);
        if (!halftoner->gen_process_mono_strip(pipe, planes[channel],
                                               image_->type == GREY_LUMINANCE, dots[channel]))
            return false;
    }
    return true;
}

// Collects the dots while the page buffer has room. A page that is longer than announced goes on in
// bands.
bool pipp_pipr_generator::emit(halftoned_rows dots, plane_color_t color)
{
    row_store &page_buf = image_->page_buf;
    if (page_buf.has_room(dots.rows.size()) && page_buf.append(dots.rows)) {
        if (!dots.rows.is_last)
            return true;
        strip whole_image = page_buf.rows();
        whole_image.is_last = true;
        return send_rows(page_buf.take(), whole_image, color);
    }
    const strip collected = page_buf.rows();
    buffer_owner buffer = page_buf.take();
    if (collected.rows != 0 && !send_rows(std::move(buffer), collected, color))
        return false;
    return send_rows(std::move(dots.buffer), dots.rows, color);
}

bool pipp_pipr_generator::send_rows(buffer_owner buffer, strip rows, plane_color_t color)
{
    std::uint32_t depth = mode().output_bpp;
    band_owner band = make_band(std::move(buffer), rows,
                                print_mode_get_plane_width(&mode()) * depth, depth, color);
    if (band) {
        band->plane.RESOLUTION_X = mode().res_x;
        band->plane.RESOLUTION_Y = mode().res_y;
        if (is_kept_for_later_sets() && !coder_.code(band->plane))
            return false;
    }
    return send(std::move(band));
}

bool pipp_pipr_generator::has_four_planes() const
{
    return is_packed_color(image_->type) && mode().output_planes == plane_colors &&
           color_pipe_has_four_planes(pipe_mode_of(mode().id).pipp);
}

bool pipp_pipr_generator::is_from_host() const
{
    return page().DocType == e_DOCUMENT || page().DocType == e_PHOTO_DOCUMENT;
}

// A copy's pages are coded by a later generator.
bool pipp_pipr_generator::is_kept_for_later_sets() const
{
    return is_from_host() && page().collate && page().copies > 1;
}

class id_deskew_generator final : public pipp_pipr_generator {
public:
    id_deskew_generator() : pipp_pipr_generator{id_card_identity} {}
};

}  // namespace

int gen_pipp_pipr_id_deskew_init()
{
    start_generator<id_deskew_generator>();
    return 0;
}

int gen_pipp_pipr_init()
{
    start_generator<pipp_pipr_generator>();
    image_pipe_cmd_init();
    return 0;
}
