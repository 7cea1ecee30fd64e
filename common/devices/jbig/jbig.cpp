// jbig.cpp: handles, their buffer lists, and transactions.
#include "common/devices/jbig/jbig.h"

#include <cstddef>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jbig/jbig_driver.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

const jbig_block_t *jbig_block_config_ptr = nullptr;
jbig_handle_t handles[NUM_JBIG_BLOCKS];

// --- lists

void append(jbig_list_t &list, jbig_descriptor_t &descriptor)
{
    if (list.tail) {
        list.tail->control &= ~(jbig_control_last | jbig_control_end_of_input);
        list.tail->next = bus_address(&descriptor);
    } else {
        descriptor.control |= jbig_control_first;
        list.head = &descriptor;
    }
    list.tail = &descriptor;
}

jbig_descriptor_t *pop(jbig_list_t &list)
{
    irq_guard masked;
    jbig_descriptor_t *first = list.head;
    if (first)
        list.head = bus_pointer<jbig_descriptor_t>(first->next);
    if (!list.head)
        list.tail = nullptr;
    return first;
}

void release_descriptors(jbig_handle_t &handle)
{
    for (jbig_chains_t &chains : handle.chains) {
        for (jbig_list_t *list : {&chains.pending, &chains.active}) {
            while (jbig_descriptor_t *descriptor = pop(*list))
                mem_free(descriptor);
        }
    }
    handle.descriptor_count = 0;
}

int queue_descriptor(jbig_handle_t &handle, jbig_direction direction,
                     const jbig_descriptor_t &contents)
{
    if (handle.descriptor_count >= JBIG_MAX_BUFFERS) {
        if (direction == jbig_input)
            LOG_LINE(jbig_log_id, LOG_ERR, "<JBIG>too many buffers !!!!! %d\n",
                     handle.descriptor_count);
        return -1;
    }
    auto *descriptor = static_cast<jbig_descriptor_t *>(mem_malloc_uncached(
        nullptr, sizeof contents, alignof(jbig_descriptor_t), __FILE__, __LINE__));
    if (!descriptor) {
        LOG_LINE(jbig_log_id, LOG_ERR, "<JBIG>Descriptor MALLOC failed!!!\n");
        return -1;
    }
    *descriptor = contents;
    descriptor->control |= jbig_control_owned | jbig_control_interrupt | jbig_control_last;

    irq_guard masked;
    append(handle.chains[direction].pending, *descriptor);
    ++handle.descriptor_count;
    jbig_feed_engine(handle, direction);
    return 0;
}

int add_buffer(jbig_handle_t *handle, jbig_direction direction, const void *data,
               std::uint32_t size, void *tag)
{
    if (!jbig_is_open(handle))
        return -1;
    if (size == 0) {
        LOG_LINE(jbig_log_id, LOG_ERR, "<JBIG> specified size is 0\n");
        return -1;
    }
    if (direction == jbig_input)
        cpu_dcache_clean_range(data, size);
    return queue_descriptor(*handle, direction,
                            {.address = bus_address(data), .length = size, .tag = tag});
}

// --- handles

jbig_handle_t *acquire(std::uint8_t block)
{
    jbig_handle_t &handle = handles[block];
    tx_status status = tx_semaphore_get(handle.available, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(status == 0, status);
    DBG_ASSERT_TEXT("available_handle >= 0", !handle.open && handle.descriptor_count == 0);
    handle.open = true;
    handle.errors = 0;
    handle.config = {.block = block, .decode = true};
    return &handle;
}

jbig_handle_t *JbigDecoderOpen()
{
    return acquire(JBIG_DECODER_BLOCK);
}

jbig_handle_t *JbigCodecOpen()
{
    jbig_trace trace;
    return acquire(JBIG_CODEC_BLOCK);
}

int set_output_done_callback(jbig_handle_t *handle, jbig_output_done_t callback)
{
    if (!handle)
        return -1;
    handle->output_done = callback;
    return 0;
}

void jbig_utils_init(const jbig_block_t *blocks)
{
    for (unsigned number = 0; number < NUM_JBIG_BLOCKS; ++number) {
        const jbig_block_t &block = blocks[number];
        handles[number].block = &block;
        jbig_block_init(block);
        jbig_attach_interrupts(block);
        jbig_events_init(block);
    }
    jbig_pwr_init();
}

}  // namespace

jbig_handle_t &jbig_handle_of(std::uint32_t block)
{
    DBG_ASSERT_TEXT("currentHandle != NULL", block < NUM_JBIG_BLOCKS);
    return handles[block];
}

bool jbig_is_open(const jbig_handle_t *handle)
{
    return handle && handle->open;
}

jbig_descriptor_t *jbig_retire_descriptor(jbig_handle_t &handle, jbig_direction direction)
{
    irq_guard masked;
    jbig_descriptor_t *descriptor = pop(handle.chains[direction].active);
    if (descriptor)
        --handle.descriptor_count;
    return descriptor;
}

void jbig_feed_engine(jbig_handle_t &handle, jbig_direction direction)
{
    irq_guard masked;
    auto &[pending, active] = handle.chains[direction];
    if (!handle.running || !pending.head || active.head)
        return;
    active = std::exchange(pending, {});
    jbig_start_engine(*handle.block, direction, *active.head);
}

int jbig_open(jbig_handle_t **handle, std::uint8_t block)
{
    if (!jbig_block_config_ptr || block >= NUM_JBIG_BLOCKS)
        return -1;
    *handle = block == JBIG_DECODER_BLOCK ? JbigDecoderOpen() : JbigCodecOpen();
    jbig_block_reset(**handle);
    return 0;
}

int jbig_close(jbig_handle_t *handle)
{
    jbig_trace trace;
    if (jbig_stop_transaction(handle) != 0)
        return -1;
    handle->open = false;
    tx_semaphore_put(handle->available);
    return 0;
}

int jbig_add_input_buffer(jbig_handle_t *handle, const void *data, std::uint32_t size, void *tag)
{
    return add_buffer(handle, jbig_input, data, size, tag);
}

int jbig_add_output_buffer(jbig_handle_t *handle, void *data, std::uint32_t size, void *tag)
{
    return add_buffer(handle, jbig_output, data, size, tag);
}

int jbig_end_input(jbig_handle_t *handle)
{
    if (!jbig_is_open(handle))
        return -1;
    return queue_descriptor(*handle, jbig_input, {.control = jbig_control_end_of_input});
}

int jbig_start_transaction(jbig_handle_t *handle, jbig_callback_t callback)
{
    if (!jbig_is_open(handle) || handle->running)
        return -1;
    jbig_config_t &config = handle->config;
    if (config.decode && config.output_line_bytes == 0)
        config.output_line_bytes = jbig_row_bytes(config.xd);

    jbig_block_reset(*handle);
    jbig_program_registers(*handle);
    handle->callback = callback;
    handle->errors = 0;
    handle->output_bytes = 0;
    handle->running = true;
    jbig_feed_engine(*handle, jbig_output);
    jbig_feed_engine(*handle, jbig_input);
    jbig_start_core(*handle);
    return 0;
}

int jbig_stop_transaction(jbig_handle_t *handle)
{
    jbig_trace trace;
    if (!jbig_is_open(handle))
        return -1;
    handle->callback = nullptr;
    handle->output_done = nullptr;
    if (std::exchange(handle->running, false)) {
        jbigStop(*handle);
        // The engines must let go of the descriptors before these are freed.
        jbig_block_reset(*handle);
        jbig_drop_events(*handle->block);
    }
    release_descriptors(*handle);
    return 0;
}

int jbig_is_running(jbig_handle_t *handle, bool *running)
{
    if (!jbig_is_open(handle))
        return -1;
    *running = handle->running;
    return 0;
}

int jbig_read_status(jbig_handle_t *handle, std::uint32_t *status)
{
    if (!handle)
        return -1;
    *status = handle->errors;
    return 0;
}

int jbig_get_api(const jbig_api_t **api)
{
    static constexpr jbig_api_t operations = {
        .add_output_buffer = jbig_add_output_buffer,
        .set_output_line_bytes = jbig_set_config_word6,
        .set_output_done_callback = set_output_done_callback,
    };
    *api = &operations;
    return 0;
}

void jbig_init()
{
    DBG_ASSERT(jbig_block_config_ptr == NULL);
    jbig_config(&jbig_block_config_ptr);
    DBG_ASSERT(jbig_block_config_ptr != NULL);
    for (jbig_handle_t &handle : handles) {
        tx_status status = tx_semaphore_create(handle.available, "JBIG block", 1);
        DBG_ASSERT_VALUE(status == 0, status);
    }
    jbig_utils_init(jbig_block_config_ptr);
    jbig_cmd_init();
}
