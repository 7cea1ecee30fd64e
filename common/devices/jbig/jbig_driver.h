// jbig_driver.h: the JBIG driver's records, and what its sources call in each other.
#pragma once

#include <cstdint>

#include "common/base/debug/logger.h"
#include "common/devices/config/jbig_config.h"
#include "common/devices/jbig/jbig.h"
#include "kits/kernel/kernel.h"

constexpr logger_log_id_t jbig_log_id = logger_id(LOG_JBIG);

// Both a DMA descriptor and a list node. The engines read the first four words.
struct alignas(32) jbig_descriptor_t {
    std::uint32_t control;
    std::uint32_t address;
    std::uint32_t length;  // of an output buffer that ended short: the bytes written
    std::uint32_t next;
    void *tag;
};

// Bits of a descriptor's control word.
constexpr std::uint32_t jbig_control_last = 1u << 0;
constexpr std::uint32_t jbig_control_interrupt = 1u << 1;
constexpr std::uint32_t jbig_control_first = 1u << 6;
constexpr std::uint32_t jbig_control_end_of_input = 1u << 7;
constexpr std::uint32_t jbig_control_owned = 1u << 16;  // by the engine, until it has finished

struct jbig_list_t {
    jbig_descriptor_t *head = nullptr;
    jbig_descriptor_t *tail = nullptr;
};

enum jbig_direction : std::uint8_t { jbig_input, jbig_output };

// Buffers collect on the pending list while the DMA engine works on the active one. Both are
// changed with interrupts masked.
struct jbig_chains_t {
    jbig_list_t pending;
    jbig_list_t active;
};

struct jbig_handle_t {
    const jbig_block_t *block = nullptr;
    tx_semaphore available;
    jbig_config_t config{};
    bool open = false;
    bool running = false;
    bool output_stopped = false;  // the output engine has confirmed its reset
    std::uint32_t errors = 0;
    std::uint64_t output_bytes = 0;  // reported done in this transaction
    jbig_chains_t chains[2];         // by jbig_direction
    std::uint32_t descriptor_count = 0;
    jbig_callback_t callback = nullptr;
    jbig_output_done_t output_done = nullptr;
};

// What the interrupt handlers tell a block's event thread.
enum jbig_event : std::uint32_t {
    jbig_event_input_done = 6,
    jbig_event_output_done = 7,
    jbig_event_decoder_core = 8,
    jbig_event_codec_core = 9,
    jbig_event_output_short = 10,
};

// --- jbig.cpp

jbig_handle_t &jbig_handle_of(std::uint32_t block);
bool jbig_is_open(const jbig_handle_t *handle);
// Takes the oldest descriptor that the engine had, or returns null. The caller frees it.
jbig_descriptor_t *jbig_retire_descriptor(jbig_handle_t &handle, jbig_direction direction);
// Hands the pending list to the engine, if that is idle.
void jbig_feed_engine(jbig_handle_t &handle, jbig_direction direction);

// --- jbig_hardware.cpp

void jbig_attach_interrupts(const jbig_block_t &block);
void jbig_block_init(const jbig_block_t &block);
// Stops both DMA engines and the core, and masks the block's interrupts.
void jbig_block_reset(jbig_handle_t &handle);
void jbig_program_registers(const jbig_handle_t &handle);
void jbig_start_engine(const jbig_block_t &block, jbig_direction direction,
                       const jbig_descriptor_t &first);
void jbig_start_core(const jbig_handle_t &handle);
// Stops the core alone, and clears its status.
void jbigStop(jbig_handle_t &handle);
// Reads the core's status, and clears its interrupt bit.
std::uint32_t jbig_take_core_status(const jbig_block_t &block);

// --- jbig_events.cpp

void jbig_events_init(const jbig_block_t &block);
// Sends an event from an interrupt handler to the block's thread. `descriptor` is where the engine
// stands, or 0: only a trace of the messages shows it.
void jbig_post_event(const jbig_block_t &block, jbig_event event, std::uint32_t descriptor);
// Forgets the events that the thread hasn't taken yet.
void jbig_drop_events(const jbig_block_t &block);

// --- jbig_cmd.cpp and jbig_power.cpp

// Registers the commands "jbig" and "jbigapi".
void jbig_cmd_init();
// Registers the power driver "jbig".
void jbig_pwr_init();

// --- tracing

// Logs the entry to and the exit from the function that holds it.
class jbig_trace {
public:
    explicit jbig_trace(const char *function = __builtin_FUNCTION()) : function_{function}
    {
        LOG_LINE(jbig_log_id, LOG_DEBUG, "%s ENTRY\n", function_);
    }
    ~jbig_trace() { LOG_LINE(jbig_log_id, LOG_DEBUG, "%s EXIT\n", function_); }

private:
    const char *function_;
};
