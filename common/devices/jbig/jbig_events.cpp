// jbig_events.cpp: each block's event thread, which retires descriptors and calls the user back.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/threads/threads.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/jbig/jbig_driver.h"
#include "common/system/router/router.h"
#include "kits/board/bus.h"

namespace {

// One event for each descriptor, and the core's.
constexpr std::uint32_t queue_depth = JBIG_MAX_BUFFERS + 1;
// With 20, a line is logged at a backlog of 20, 40 and so on, not at each event between.
constexpr std::uint32_t backlog_log_step = 20;
// The largest number that fits into the callback's status word.
constexpr std::uint32_t most_reported_rows = JBIG_STATUS_ROWS_MASK;
// The part of the core's status that has room beside JBIG_STATUS_CORE.
constexpr std::uint32_t core_status_mask = 0x0FFFFFFF;

struct event_service_names {
    const char *queue;
    const char *thread;
    MODULE_ID mailbox;
};
// Indexed by a block's number, so the rows must stay in the order of the block numbers.
constexpr event_service_names names[NUM_JBIG_BLOCKS] = {
    {"jbig_codec_queue", "tJBIGCodecEvent", JBIG_CODEC_ID},
    {"jbig_decode_queue", "tJBIGDecodeEvent", JBIGID},
};

// Also indexed by block number. The queue keeps its messages in `storage`, so both must live as
// long as the thread that serves them.
struct {
    tx_queue queue;
    MESSAGE storage[queue_depth];
    tx_thread thread;
    std::uint32_t longest_backlog = 0;
} services[NUM_JBIG_BLOCKS];

// Retires one descriptor for each event. The owner frees it on return, after the callback has had
// its tag; an empty list gives null, and then only the engine is fed.
void input_done(jbig_handle_t &handle)
{
    mem_owner<jbig_descriptor_t> descriptor{jbig_retire_descriptor(handle, jbig_input)};
    // Only the descriptor that jbig_end_input() queues has no data. Its control bit doesn't tell it
    // from the others, since that is cleared when another buffer is queued behind it.
    bool is_buffer = descriptor && descriptor->length != 0;
    if (is_buffer && handle.callback)
        handle.callback(descriptor->tag, JBIG_STATUS_INPUT_DONE);
    // Comes after the callback, so that buffers which the callback has queued can be handed over
    // in the same step.
    jbig_feed_engine(handle, jbig_input);
}

// Derives the rows from the bytes reported done. With 80 bytes in a line, yd = 300 and 850 bytes
// done, 10 rows are complete and 290 remain; the half-written row still counts as remaining.
std::uint32_t rows_remaining(const jbig_handle_t &handle)
{
    const jbig_config_t &config = handle.config;
    // Without a line length the division below would be by zero, so the whole height is reported.
    if (config.output_line_bytes == 0)
        return config.yd;
    std::uint64_t rows_done = handle.output_bytes / config.output_line_bytes;
    // The output may run past yd rows. The comparison keeps the subtraction from wrapping, and
    // makes the cast to 32 bits lossless.
    return rows_done < config.yd ? config.yd - static_cast<std::uint32_t>(rows_done) : 0;
}

void output_done(jbig_handle_t &handle)
{
    mem_owner<jbig_descriptor_t> descriptor{jbig_retire_descriptor(handle, jbig_output)};
    if (descriptor) {
        // Must precede rows_remaining(), which reads this sum, so that the reported rows include
        // the present buffer. For a buffer that ended short, isrJbigODMA() has already cut the
        // length to the bytes written.
        handle.output_bytes += descriptor->length;
        // A larger number would spill into the flag bits that share the status word.
        std::uint32_t rows = std::min(rows_remaining(handle), most_reported_rows);
        if (handle.callback)
            handle.callback(descriptor->tag, JBIG_STATUS_OUTPUT_DONE | rows);
        if (handle.output_done)
            handle.output_done(descriptor->tag);
    }
    jbig_feed_engine(handle, jbig_output);
}

// Passes a null tag, since no buffer belongs to this event. The status is taken even without a
// callback, because taking it also clears the core's interrupt bit.
void core_stopped(jbig_handle_t &handle)
{
    std::uint32_t status = jbig_take_core_status(*handle.block) & core_status_mask;
    if (handle.callback)
        handle.callback(nullptr, JBIG_STATUS_CORE | status);
}

void dispatch(const MESSAGE &event)
{
    auto *handle = bus_pointer<jbig_handle_t>(event.param2);
    if (!handle) {
        LOG_LINE(jbig_log_id, LOG_ERR, "<JBIG> message witout handle %x\n", event.msgType);
        return;
    }
    switch (event.msgType) {
    case jbig_event_input_done:
        input_done(*handle);
        break;
    // Both events take the same path, since the descriptor's length already tells them apart.
    case jbig_event_output_done:
    case jbig_event_output_short:
        if (handle->open)
            output_done(*handle);
        else
            LOG_LINE(jbig_log_id, LOG_ERR, "<JBIG> Handle closed before messages processed!!!\n");
        break;
    case jbig_event_decoder_core:
    case jbig_event_codec_core:
        if (handle->open)
            core_stopped(*handle);
        else
            LOG_LINE(jbig_log_id, LOG_DEBUG, "JBIG: Handle closed before messages processed!!!\n");
        break;
    default:
        LOG_LINE(jbig_log_id, LOG_DEBUG, "Jbig: Unknown Message %d received\n", event.msgType);
    }
}

// Events come only from a started transaction, so the thread needn't wait for the start-up.
void serve_events(std::uintptr_t block)
{
    auto &service = services[block];
    for (;;) {
        MESSAGE event;
        tx_status tx_result = tx_queue_receive(service.queue, &event, TX_WAIT_FOREVER);
        if (tx_result == TX_DELETED) {
            LOG_LINE(jbig_log_id, LOG_ERR, "<JBIG>code thread DELETED\n");
            return;
        }
        if (tx_result != TX_SUCCESS) {
            LOG_LINE(jbig_log_id, LOG_ERR, "<JBIG>code thread ERROR %x\n", tx_result);
            DBG_ASSERT_VALUE(TX_SUCCESS == tx_result, tx_result);
        }
        // Counts what is still waiting, without the event just taken.
        std::uint32_t backlog = service.queue.enqueued;
        service.longest_backlog = std::max(service.longest_backlog, backlog);
        // Zero is excluded because it is a multiple of the step too.
        if (backlog != 0 && backlog % backlog_log_step == 0)
            LOG_LINE(jbig_log_id, LOG_DEBUG, "JBIG: LOW ON MESSAGES %d %d \n", backlog,
                     service.longest_backlog);
        dispatch(event);
    }
}

}  // namespace

void jbig_post_event(const jbig_block_t &block, jbig_event event, std::uint32_t descriptor)
{
    // The handle travels as a bus address in an integer parameter, and dispatch() turns it back
    // into a pointer.
    MESSAGE message{.msgType = event,
                    .param1 = descriptor,
                    .param2 = bus_address(&jbig_handle_of(block.number)),
                    .param3 = nullptr};
    // Interrupt handlers call this, so it must not block. The router finds the block's queue by
    // the mailbox that jbig_events_init() registered.
    router_send_msg_nowait(names[block.number].mailbox, &message);
}

void jbig_drop_events(const jbig_block_t &block)
{
    tx_queue_flush(services[block.number].queue);
}

void jbig_events_init(const jbig_block_t &block)
{
    auto &service = services[block.number];
    const event_service_names &name = names[block.number];
    // The queue must exist before the thread starts, because serve_events() waits on it at once.
    tx_status tx_result = tx_queue_create(service.queue, name.queue, message_words, service.storage,
                                          sizeof service.storage);
    DBG_ASSERT_VALUE(TX_SUCCESS == tx_result, tx_result);
    threads_start(service.thread, name.thread, serve_events,
                  {.stack_size = 2048, .priority = 5, .argument = block.number});
    int sys_result = router_register_queue(name.mailbox, &service.queue);
    DBG_ASSERT(OK == sys_result);
}
