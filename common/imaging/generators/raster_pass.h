// raster_pass.h: taking a plane through the raster pipeline, strip by strip.
#pragma once

#include <cstdint>

#include "common/devices/pipr/pipr.h"
#include "common/imaging/generators/buffers.h"

struct pipr_idma_handle_t;
struct raster_odma_handle_t;

// One transfer through the pipeline.
struct raster_pass {
    strip input;
    bool is_first = false;
    std::uint32_t lines = 0;  // of dots that come out; 0: there is nothing to do
    buffer_owner gathered;    // holds the input, unless that is the caller's strip
};

// Holds the pipeline and its DMA channels, after waiting for them.
class raster_pipe {
public:
    raster_pipe();
    ~raster_pipe();
    raster_pipe(const raster_pipe &) = delete;
    raster_pipe &operator=(const raster_pipe &) = delete;

    pipr_handle_t *handle() const { return pipr_handle; }
    // Returns when the output, of pass.lines rows, is full.
    void run(const raster_pass &pass, pipr_idma_selector idma, strip output);

private:
    pipr_handle_t *pipr_handle = nullptr;
    pipr_idma_handle_t *inputs_[2] = {};
    raster_odma_handle_t *output_ = nullptr;
};

// How the lines that leave the pipeline follow from the rows of a plane.
struct line_rules {
    std::uint32_t copies = 1;                      // of each row, made before the pipeline
    std::uint32_t numerator = 1, denominator = 1;  // the pipeline's own scale
    std::uint32_t group = 1;                       // strips that go through together
    std::uint32_t held_lines = 0;                  // stay in the pipeline until the plane ends
    std::uint32_t extra_lines = 0;                 // are added at the plane's end
    std::byte white{0};                            // a white pixel of the plane
};

// Turns the strips of one plane into passes. Strips that would give no line yet are gathered.
class pass_planner {
public:
    // Adds the plane's next rows. `pass` must be a new one. It stays without lines while the rows
    // are held back: they give no line yet, or too few strips have given some (see
    // line_rules::group). Returns false when memory is short.
    bool plan(strip rows, const line_rules &rules, raster_pass &pass);

    // Whether no pass was planned so far.
    bool is_at_start() const { return acc_out_lines == 0; }
    std::uint32_t lines_out() const { return acc_out_lines; }

private:
    row_store temp_input_buffer;
    std::uint32_t group_strips = 0;
    std::uint32_t acc_in_lines = 0, acc_out_lines = 0;
};

// Holds a plane's MIP handle: see common/devices/pipr/mip.h.
class mip_owner {
public:
    mip_owner() = default;
    ~mip_owner() { close(); }
    mip_owner(const mip_owner &) = delete;
    mip_owner &operator=(const mip_owner &) = delete;

    // Opens the handle for that paper, a media_type_t, unless it is open. Returns false when memory
    // is short.
    bool open(mip_cfg_t *cfg, std::uint16_t media_code);
    void close();
    mip_handle_t *get() const { return mip_handle; }

private:
    mip_handle_t *mip_handle = nullptr;
};
