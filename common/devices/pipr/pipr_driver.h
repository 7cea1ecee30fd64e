// pipr_driver.h: what the sources of the raster pipeline's driver share.
#pragma once

#include <cstdint>

#include "common/base/debug/logger.h"
#include "common/base/debug/memlog.h"
#include "common/devices/pipr/pipr.h"
#include "common/devices/registers/registers.h"

// The registers of the pipeline and of its stages, which stages.h and mip.h describe.
constexpr std::uint32_t pipr_base = 0xF9400000;
constexpr std::uint32_t pipr_idma_bases[] = {0xF9401000, 0xF9402000};
constexpr std::uint32_t contone_pad_base = 0xF9403000;
constexpr std::uint32_t text_pad_base = 0xF9404000;
constexpr std::uint32_t fhs_base = 0xF9405000;
constexpr std::uint32_t edger_base = 0xF9406000;
constexpr std::uint32_t one_d_lut_base = 0xF9408000;
constexpr std::uint32_t th_base = 0xF9410000;
constexpr std::uint32_t ued_base = 0xF9420000;
constexpr std::uint32_t accum_base = 0xF9440000;
constexpr std::uint32_t mip_base = 0xF9441000;
constexpr std::uint32_t yipi_base = 0xF9442000;
constexpr std::uint32_t raster_odma_base = 0xF9444000;

// Fields of the pipeline's configuration register, which lies at its base.
constexpr register_place pipr_mip_input_field{2, 2}, pipr_kind_field{16, 4};
constexpr register_place pipr_diffusion_field{20, 1};

constexpr logger_log_id_t pipr_log_id = logger_id(LOG_DPRINTF);

// A trace line on the console, and one in the memory log.
#define PIPR_TRACE(...) LOG_LINE(pipr_log_id, LOG_DEBUG, __VA_ARGS__)
#define PIPR_MEMLOG(...)                                                                           \
    (logger_enabled(pipr_log_id, LOG_ERR) ? logger_memlog_printf(__VA_ARGS__) : void())

// --- what the interrupt handlers leave to the driver's thread

enum pipr_event_type : std::uint32_t {
    pipr_event_input_not_owned,
    pipr_event_input_done,
    pipr_event_output_done,
    pipr_event_output_not_owned,
    pipr_event_image_alignment_error,
    pipr_event_line_alignment_error,
    pipr_event_end_of_image_error,
    pipr_event_generic_error,
    pipr_event_reset_complete,
    pipr_event_end_of_image,
};

struct pipr_event_t {
    pipr_event_type type;
    std::uint32_t descriptor;  // the bus address of the one that the engine has in hand
    std::uint32_t chan;        // 0 for the output
};
int pipr_post_event(const pipr_event_t *event);  // returns 0

// Input and output have the same three handlers. The first runs in interrupt context and posts
// events, which the driver's thread serves with the others.
void pipr_idma_isr(std::uint32_t chan);
// Reports finished buffers to the user's callback, and goes on with those that wait.
void pipr_idma_desc_complete(std::uint32_t chan);
// The same when the engine has stopped at a descriptor that it doesn't own. What is left of its
// chain is started again.
void pipr_idma_handle_ownership_error(std::uint32_t chan);

void raster_odma_isr();
void raster_odma_desc_complete();
void raster_odma_handle_ownership_error();

// --- debugging

// Registers the command "pipr".
void pipr_cmd_init();
void pipr_dump_regs();

// Places in pipr_pipe_cfg_array that tests use, named after what is done to pixels, or after the
// dots that are fed.
enum pipe_index : std::uint32_t {
    diffusion_to_2_bits = 0,
    threshold_and_mip = 1,
    dots_of_4_bits = 4,
    dots_of_8_bits = 5,
    threshold_to_2_bits = 6,
    dots_of_2_bits_and_mip = 7,
    serpentine_to_2_bits = 26,
    serpentine_to_1_bit = 27,
};

// The tests are numbered as in pipr_selftest.cpp. `variant` is for test 6: its picture.
void pipr_run_test(std::uint32_t number, std::uint32_t variant);
