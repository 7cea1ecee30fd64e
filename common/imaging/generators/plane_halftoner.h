// plane_halftoner.h: turns the strips of one plane of a page into dots, as its print mode says.
#pragma once

#include <cstdint>

#include "common/imaging/generators/raster_pass.h"
#include "common/pages/modes/print_mode.h"

// The colours of the colour pipeline's output channels. A channel's number is also its slot in the
// raster pipeline.
constexpr plane_color_t channel_colors[plane_colors] = {COLOR_CYAN, COLOR_MAGENTA, COLOR_YELLOW,
                                                        COLOR_BLACK};

// Rows of dots that came out.
struct halftoned_rows {
    buffer_owner buffer;
    strip rows;
};

// Sets the pipeline up for a print mode.
void gen_set_image_pipe_mode(raster_pipe &pipe, const print_mode_t &mode);

class plane_halftoner {
public:
    // `make_buffer` makes room for the dots of each strip.
    plane_halftoner(PAGE_DATA &page, std::uint8_t channel, buffer_maker make_buffer)
        : page_{page}, odma_chan{channel}, make_buffer_{make_buffer}
    {
    }

    // Halftones the plane's next rows of 8 bits a pixel, or of dots that are halftoned already. In
    // luminance, 0 is black. The result may have no rows yet. The last strip also puts the plane's
    // length and its toner into the page. Returns false when memory is short.
    bool gen_process_mono_strip(raster_pipe &pipe, strip rows, bool is_luminance,
                                halftoned_rows &result);

private:
    line_rules rules_for(bool is_luminance) const;
    void load_screen_and_tones(bool is_luminance) const;
    void record_totals() const;

    const print_mode_t &mode() const { return *page_.print_mode; }
    const pipr_pipe_cfg_t &cfg() const;
    plane_color_t color() const { return channel_colors[odma_chan]; }

    PAGE_DATA &page_;
    std::uint8_t odma_chan;
    buffer_maker make_buffer_;
    pass_planner planner_;
    mip_owner mip_;
};
