// pipp_driver.h: what the sources of the colour pipeline's driver share.
#pragma once

#include <cstdint>

#include "common/base/debug/logger.h"
#include "common/base/debug/memlog.h"
#include "common/devices/pipp/pipp_dma.h"
#include "common/devices/udma/descriptor_queue.h"

// The registers of the pipeline and of its stages, which stages.h describes.
constexpr std::uint32_t pipp_base = 0xF9300000;
constexpr std::uint32_t pipp_idma_bases[] = {0xF9310000, 0xF9320000};
constexpr std::uint32_t contone_pogo_base = 0xF9330000;
constexpr std::uint32_t object_type_pogo_base = 0xF9340000;
constexpr std::uint32_t color_replace_base = 0xF9350000;
constexpr std::uint32_t sc_csc_base = 0xF9360000;
constexpr std::uint32_t text_merge_base = 0xF9370000;
constexpr std::uint32_t cre_base = 0xF9380000;
constexpr std::uint32_t depogo_base = 0xF9390000;
constexpr std::uint32_t pipp_odma_bases[] = {0xF93A0000, 0xF93B0000, 0xF93C0000, 0xF93D0000};

constexpr logger_log_id_t pipp_log_id = logger_id(LOG_DPRINTF);

// A trace line on the console, one in the memory log, and an error.
#define PIPP_TRACE(...) LOG_LINE(pipp_log_id, LOG_DEBUG, __VA_ARGS__)
#define PIPP_MEMLOG(...)                                                                           \
    (logger_enabled(pipp_log_id, LOG_ERR) ? logger_memlog_printf(__VA_ARGS__) : void())
#define PIPP_ERROR(...) LOG_LINE(pipp_log_id, LOG_ERR, __VA_ARGS__)

inline void pipp_trace_stage_init(std::uint32_t base, const char *caller = __builtin_FUNCTION())
{
    PIPP_TRACE("%s ENTRY reg base address: 0x%x\n", caller, base);
}

// --- what the channels of both directions have in common

enum pipp_core_register : std::uint32_t {
    pipp_core_control = udma_core_offset + 0x00,  // input only
    pipp_core_int_enable = udma_core_offset + 0x04,
    pipp_core_int_pending = udma_core_offset + 0x08,
    pipp_core_int_clear = udma_core_offset + 0x0C,
    pipp_core_line_width = udma_core_offset + 0x14,
    pipp_core_row_height = udma_core_offset + 0x18,  // input only
};

// What the engine reads of a descriptor. Its buffer lies in one or two parts, whose ends are their
// last bytes.
struct pipp_dma_desc_t {
    static constexpr std::uint32_t ownership = DESC_CTRL_OWNERSHIP;

    std::uint32_t config, length, data, next;
    std::uint32_t first_start, first_end, second_start, second_end;
};

struct pipp_channel_t {
    std::uint32_t chan = 0;
    std::uint32_t base = 0;
    std::uint32_t cookie = 0;  // 0 while the channel is closed
    std::uint32_t line_width = 0;
    pipp_dma_callback_t callback = nullptr;
    udma_params_t params{};
    descriptor_queue<pipp_dma_desc_t> descriptors;
};

void pipp_channel_add(pipp_channel_t &channel, pipp_buffer_part first, pipp_buffer_part second,
                      void *user_data, bool last_of_buffer);
// Takes back the finished descriptors, and calls the user back.
void pipp_channel_release(pipp_channel_t &channel);
// Clears the cookie, so that the handle is no longer valid. Switches the channel's interrupts off,
// resets the engine, and frees the descriptors.
void pipp_channel_close(pipp_channel_t &channel);

// --- what the interrupt handlers leave to the driver's thread

enum pipp_msg_type : std::uint32_t {
    pipp_input_not_owned = 1,
    pipp_input_done,
    pipp_output_done,
    pipp_output_not_owned,
};

struct pipp_msg_t {
    pipp_msg_type type;
    std::uint32_t desc;  // the descriptor's bus address
    std::uint32_t chan;
    std::uint32_t released;  // 1: the engine had given the descriptor back. Only for a debugger
};
int pipp_post_event(const pipp_msg_t *msg);  // returns 0

struct pipp_interrupt_causes {
    bool not_owned;
    bool chain_ended;
    std::uint32_t desc;
};
// Acknowledges a channel's interrupts, and posts a message of the given type for each.
pipp_interrupt_causes pipp_channel_isr(const pipp_channel_t &channel, pipp_msg_type not_owned,
                                       pipp_msg_type done);

void pipp_idma_isr(std::uint32_t chan);
void pipp_idma_release_descriptors(std::uint32_t chan);
void pipp_idma_dump();
void pipp_idma_init();

void pipp_odma_isr(std::uint32_t chan);
void pipp_odma_release_descriptors_to_available_list(std::uint32_t chan);
void pipp_odma_dump();
void pipp_odma_init();

// --- debugging

// Places in color_pipe_cfg_array that tests use, named after what comes out. Those with trapping
// read overlapping windows.
enum color_pipe_index : std::uint32_t {
    color_to_planes = 0,
    color_to_planes_with_trapping = 2,
    color_to_planes_too = 6,  // the same as 0
    color_to_packed_with_trapping = 7,
    color_to_packed = 8,
    unconverted_with_trapping = 9,
};

// Registers the command "pipp".
void pipp_cmd_init();

struct pipp_test_color {
    std::uint8_t red, green, blue;
};
enum pipp_test : std::uint32_t {
    pipp_test_four_byte_pixels = 1,
    pipp_test_one_color = 2,
    pipp_test_primaries_to_planes = 3,
    pipp_test_primaries_to_packed = 4,
    pipp_test_windows_with_trapping = 5,
    pipp_test_windows_of_four_byte_pixels = 6,
    pipp_test_bypass = 7,
};
// `number` is a pipp_test; any other is refused. `color` is for pipp_test_one_color.
void pipp_run_test(std::uint32_t number, pipp_test_color color);
