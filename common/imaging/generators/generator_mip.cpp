// generator_mip.cpp: the generator that passes halftoned bands through the MIP
// (common/devices/pipr/mip.h). No job class names it.
#include <algorithm>
#include <iterator>
#include <optional>

#include "common/base/debug/assert.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/stages.h"
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"
#include "common/imaging/generators/raster_pass.h"
#include "common/pages/modes/print_mode.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

constexpr generator_identity identity{.module = GEN_MIP_ID,
                                      .resource = resource_mip,
                                      .log_prefix = "GEN_MIP",
                                      .queue_name = "gen_mip",
                                      .queue_depth = 10,
                                      .thread_name = "generator_mip",
                                      .task_name = "mip_gen_task",
                                      .stack_size = 4096};

// Rows of this resolution, in dpi, come out twice as wide.
constexpr std::uint32_t doubled_resolution = 400;

// The configuration for each print mode. Of these modes, pages get only print_mode_document. What
// the others stand for isn't known.
struct mode_row {
    std::uint32_t id;
    pipr_mip_pipe pipe;
};
constexpr mode_row modes[] = {
    {print_mode_document, mip_pipe_m6},
    {13, mip_pipe_m4},
    {15, mip_pipe_m6},
    {16, mip_pipe_m5},
    {17, mip_pipe_m5},
    {18, mip_pipe_m5},
    {19, mip_pipe_bypass},
    {27, mip_pipe_m6},
    {28, mip_pipe_m5},
    {29, mip_pipe_m5},
};

constexpr struct {
    std::uint32_t first_id, last_id;
    const char *name;
} refused_modes[] = {{1, 7, "COPY"}, {40, 45, "ZJS PRINT"}, {46, 47, "400 dpi PRINT"}};

tx_mutex page_lock;  // held while a page is open

const pipr_mip_pipe_cfg_t &mip_setup_config(const print_mode_t &mode)
{
    for (const auto &refused : refused_modes) {
        if (mode.id >= refused.first_id && mode.id <= refused.last_id)
            GEN_ERROR("%s MIP should not be configured and used for %s!!!\n", __func__,
                      refused.name);
    }
    auto row = std::ranges::find(modes, mode.id, &mode_row::id);
    DBG_ASSERT_VALUE(row != std::end(modes), mode.id);
    return pipr_mip_pipe_cfg_array[row->pipe];
}

class mip_generator final : public generator {
public:
    mip_generator() : generator{identity} {}

private:
    // What lasts from the first strip of a plane to its last.
    struct plane_state {
        plane_state(plane_color_t color, std::uint32_t depth, std::uint32_t row_bytes,
                    std::uint32_t output_row_bytes)
            : color{color}, depth{depth}, row_bytes{row_bytes}, output_row_bytes{output_row_bytes}
        {
        }

        plane_color_t color;
        std::uint32_t depth, row_bytes, output_row_bytes;
        pass_planner planner{};
        mip_owner mip{};
    };

    void begin_page() override;
    bool transform(band_owner band) override;
    bool end_plane() override;
    void release_page() override;
    void trace_arrival(const MESSAGE &message) const override;
    void trace_completion(const MESSAGE &message) const override;

    bool mip_proc_strip(strip rows);
    bool mip_process_mono_strip(strip rows, buffer_owner &buffer, strip &output);

    const print_mode_t &mode() const { return *page().print_mode; }

    const pipr_mip_pipe_cfg_t *cfg_ = nullptr;
    std::optional<plane_state> plane_;
};

void mip_generator::begin_page()
{
    tx_mutex_get(page_lock, TX_WAIT_FOREVER);
    GEN_TRACE("MIP GEN %s MSG_JOBPAGESTART page = %#x\n", __func__, bus_address(&page()));
    cfg_ = &mip_setup_config(mode());
}

bool mip_generator::transform(band_owner band)
{
    const PLANED &plane = band->plane;
    strip rows = strip_of(plane);
    plane_color_t color = color_of(plane.BlockDataType);
    GEN_TRACE("MIP GEN %s MIP MSG_JOBPLANEDATA color = %d\n", __func__, color);
    GEN_TRACE(" %s MSG_JOBPLANEDATA plane->DataLength = %d image_data_width_in_bytes = %d "
              "image_height_in_lines = %d\n",
              __func__, plane.DataLength, rows.row_bytes, rows.rows);
    GEN_TRACE("%s ENTRY plane 0x%x. bits_per_row %d, num_rows %d, lines per page %d, x res %d, "
              "y res %d, plane type %d\n",
              __func__, bus_address(&plane), plane.geometry.bits_per_row, rows.rows,
              mode().lines_per_page, mode().res_x, mode().res_y, plane.BlockDataType);
    GEN_TRACE("plane width bytes %d  pixels %d height %d\n", rows.row_bytes, plane.geometry.width(),
              rows.rows);
    GEN_TRACE("%s plane_type %d color %d\n", __func__, plane.BlockDataType, color);
    if (!plane_)
        plane_.emplace(color, plane.geometry.bits_per_pixel, rows.row_bytes,
                       rows.row_bytes * (plane.RESOLUTION_Y == doubled_resolution ? 2 : 1));
    return mip_proc_strip(rows);
}

bool mip_generator::end_plane()
{
    return !plane_ || mip_proc_strip({.row_bytes = plane_->row_bytes, .is_last = true});
}

void mip_generator::release_page()
{
    plane_.reset();
    tx_mutex_put(page_lock);
}

void mip_generator::trace_arrival(const MESSAGE &message) const
{
    GEN_TRACE("mip generator received message %d\n", message.msgType);
    if (message.msgType == MSG_JOBSHEETSTART)
        GEN_TRACE("%s MSG_JOBSHEETSTART\n", task_name());
    else if (message.msgType == MSG_JOBPLANESTART)
        GEN_TRACE("MIP GENX %s MSG_JOBPLANESTART param1 = %d\n", task_name(), message.param1);
}

void mip_generator::trace_completion(const MESSAGE &message) const
{
    GEN_TRACE("mip generator finished message %d\n", message.msgType);
}

bool mip_generator::mip_proc_strip(strip rows)
{
    buffer_owner buffer;
    strip output{.row_bytes = plane_->output_row_bytes, .is_last = rows.is_last};
    GEN_TRACE("OUTPUT bpp = %d line width in bytes = %d\n", mode().output_bpp, output.row_bytes);
    GEN_TRACE("%s processing raster strip color %d, input width %d, output width %d\n", __func__,
              plane_->color, rows.row_bytes, output.row_bytes);
    GEN_TRACE("GEN MIP OPEN PIPE ENTRY\n");
    bool is_done = mip_process_mono_strip(rows, buffer, output);
    GEN_TRACE("GEN MIP CLOSE PIPE ENTRY\n");
    if (!is_done)
        return false;
    GEN_TRACE("%s mip adjusted lines %d, output line width %d\n", __func__, output.rows,
              output.row_bytes);

    plane_color_t color = plane_->color;
    if (rows.is_last)
        plane_.reset();
    return !buffer || send(make_band(std::move(buffer), output, output.row_bytes * 8,
                                     mode().output_bpp, color));
}

// Leaves `buffer` null while no line comes out.
bool mip_generator::mip_process_mono_strip(strip rows, buffer_owner &buffer, strip &output)
{
    raster_pipe pipe;
    if (!plane_->mip.open(cfg_->mip, mode().media_code))
        return false;
    mip_handle_t *mip = plane_->mip.get();
    pipr_mip_pipe_set_config(cfg_, mip);
    text_pad_set_bpp(static_cast<std::uint8_t>(plane_->depth));

    // A plane's last pass gives mip_get_line_delay(mip, true) more rows than it gets. If there were
    // passes before it, `lag` of these are the rows held back, which the planner adds by itself.
    std::uint32_t lag = mip_get_line_delay(mip, false);
    std::uint32_t tail = mip_get_line_delay(mip, true) - (plane_->planner.is_at_start() ? 0 : lag);
    raster_pass pass;
    if (!plane_->planner.plan(rows, {.held_lines = lag, .extra_lines = tail}, pass))
        return false;
    if (pass.lines == 0)
        return true;

    output.rows = pass.lines;
    buffer = make_dma_buffer(output.size());
    if (!buffer)
        return false;
    output.data = static_cast<std::byte *>(buffer->data);
    pipr_restore_state(plane_->color, plane_->color, cfg_->top->kind, mip);
    pipe.run(pass, IDMA_OBJECT_TYPE, output);
    pipr_save_state(plane_->color, plane_->color, cfg_->top->kind, mip);
    return true;
}

}  // namespace

void gen_mip_wait_until_idle()
{
    mutex_guard guard{page_lock};
}

int gen_mip_init()
{
    tx_mutex_create(page_lock, "MIP generator mutex", true);
    start_generator<mip_generator>();
    return 0;
}
