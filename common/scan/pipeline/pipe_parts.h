// pipe_parts.h: for the sources of this folder alone: the pipeline that pipe_start() has built.
//
//     PIC -> [margins] -> [PIE -> [filter] -> [halftone]] -> [cutter] -> client
//
// Channel c of a stage feeds channel c of the next. Every finished buffer comes as a message to the
// scan task, which passes it on, and gives it back to the stage that made it when it is used up.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "common/scan/buffers/icebuf.h"
#include "common/scan/correction/pic.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/pipeline/pipe.h"

// In the order of the pipeline. All but the filter send messages for finished buffers. Stages of
// software have two sides too.
enum pipe_stage : std::uint8_t {
    stage_pic,
    stage_margins_read,
    stage_margins_write,
    stage_pie_read,
    stage_pie_write,
    stage_filter,
    stage_halftone_read,
    stage_halftone_write,
    pipe_stages,
};

struct pipe_stage_state {
    std::span<const std::uint8_t> channels;  // none: the scan doesn't have the stage
    std::uint8_t waiting;                    // a bit for each channel whose last buffer is to come
    std::uint32_t rows;                      // that have come, of all channels
};

struct pipe_state {
    bool client_present;           // somebody wants the rows
    bool hold_pic_buffers;         // PIPE_FLAG_HOLD_PIC_BUFFERS
    bool netread;                  // PIPE_FLAG_NETREAD
    bool no_cmdq;                  // no command queue drives the sensor
    bool use_cutter;               // the rows of the feeder's sheets go through it
    bool waits_for_cmdq;           // the command queue hasn't finished
    bool lacks_memory;             // for buffers whose rows the client has
    bool feeder_is_empty;          // all sheets are out
    std::uint32_t last_unblocked;  // in ticks: when a buffer last came, or memory wasn't lacking
    std::array<pipe_stage_state, pipe_stages> stages;
    pipe_stage last_stage;  // whose buffers the client, or the cutter, gets

    std::uint32_t expected_rows;  // from the sensor
    std::uint32_t pic_rows_per_buffer, pic_bytes_per_row;
    int pic_buffers;                     // of each channel
    std::uint32_t last_rows_per_buffer;  // of the last stage's buffers
    std::uint32_t final_width;           // bytes in their rows
    std::uint32_t final_height;          // rows of the image

    bool has(pipe_stage stage) const { return !stages[stage].channels.empty(); }
};
extern pipe_state scanpipe;

constexpr unsigned pipe_most_channels = 6;  // that a stage can have
// The first channels of any stage.
std::span<const std::uint8_t> pipe_channels(unsigned count);

// Keeps the hardware from changing lists of buffers, as the scan task does.
struct pipe_lists_guard {
    pic_interrupt_guard pic;
    pie_interrupt_guard pie;
};

// The scan's scale, and how PIE's strips come out with it.
pie_scale pipe_get_scale(const scanvar &sv);
pie_strip pipe_get_strip(const scanvar &sv, const pie_scale &scale);

// --- stages (pipe_pic.cpp, pipe_pie.cpp): each opens its channels, with buffers, and starts them.
// The hardware's interrupts are off.

// What comes from one stage and goes to the next.
struct pipe_image {
    std::uint32_t rows;
    std::uint32_t pixels;          // of a row, with padding
    std::uint32_t client_pixels;   // the same without padding
    std::uint32_t bits_per_pixel;  // of a channel
    std::uint32_t rows_per_buffer;
    scan_data_type type;
};

struct pipe_buffer_counts {
    int pic, pie_read, pie_write, halftone;
};

// How many buffers more the stage needs when it feeds the cutter, which holds so many back;
// otherwise 0. `rows_per_buffer` is what a buffer has at least.
int pipe_count_held_buffers(pipe_stage stage, std::uint32_t rows_per_buffer);

// Opens the command queue too, unless the rows don't come from the sensor. Buffers may become
// higher than `rows_per_buffer`, and more or fewer than `buffers`: see scanpipe.
SCANERR pipe_start_pic(const pic_ppr_calc &widths, std::uint32_t rows,
                       std::uint32_t rows_per_buffer, int buffers);
void pipe_finish_pic();

// PIE, and the stages behind it. `image` comes from the stage before, and is then what the last
// stage gives.
SCANERR pipe_start_pie(const pipe_buffer_counts &buffers, std::uint32_t expected_rows,
                       const pie_strip &strip, const pie_scale &scale, pipe_image &image);
void pipe_finish_pie();

// --- buffers (pipe_buffers.cpp)

// Takes a buffer back, and lets its stage go on with it. One whose data went to the client gets new
// memory, when there is any.
void pipe_recycle(pipe_stage stage, icebuf *&buffer);
// Gives memory to the last stage's buffers that have none.
void pipe_refill();
// Announces room for a buffer of rows to the command queue.
void pipe_add_cmdq_rows(std::uint8_t channel);

// Hands the rows over to the client, and keeps the descriptor.
void pipe_send_rows(std::uint8_t page_side, icebuf &buffer, bool last);
// Sends a copy, of fewer rows or none when memory is short.
void pipe_send_copy(const icebuf &buffer, bool last);
