/*
 * Builds one report at a time in a single buffer and serves it to the interpreter.
 * ipage_collect_page() allocates the buffer, runs the builder and signals that the job is ready;
 * the interpreter's side then calls ipage_read_page_data() until a short read frees the buffer.
 * The writer's busy flag covers the time until then, and interpreter_busy the time until
 * ipage_taken_up(). Both must be clear before another job can be collected.
 */
#include "common/print/reports/collector.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/memory/mlimiter.h"
#include "common/print/print_log.h"
#include "common/print/reports/internal_page.h"
#include "kits/kernel/kernel.h"

std::uint32_t ipage_page_count = 0;

namespace {

struct {
    ipage_writer writer{};
    // Indexed by page type, from 0 to ipage_no_page - 1. A null entry means that the type has no
    // builder.
    ipage_builder builders[ipage_no_page] = {};
    void (*ready_listener)() = nullptr;
    bool read_pending = false;
    bool interpreter_busy = false;  // it hasn't taken up the job yet
    std::uint32_t bytes_read = 0;
} collector;

void build(std::uint8_t page_type, std::uint16_t product_id, ipage_language language)
{
    // An empty job is a legitimate request, so it leaves without the error line below.
    if (page_type == ipage_no_page)
        return;
    // The writer stays empty but isn't marked as failed, so the job goes on as one of zero bytes
    // and ipage_collect_page() still returns ipage_collected.
    if (!ipage_has_builder(page_type)) {
        LOG_LINE(print_log_id, LOG_ERR, "Internal Page:unknow page type = %d\n", page_type);
        return;
    }
    collector.builders[page_type](collector.writer, product_id, language);
}

bool allocate_buffer()
{
    mlimiter_t *limiter = mlimiter_by_name("ipage_print");
    auto *buffer = static_cast<std::uint8_t *>(mem_malloc_for(limiter, ipage_buffer_size));
    if (!buffer) {
        LOG_LINE(print_log_id, LOG_ERR,
                 "Internal Page:malloc memory 0x%x Bytes failed(ipage_print 0x%x bytes, "
                 "0x%x bytes)\n",
                 ipage_buffer_size, mem_get_limiter_headroom(limiter),
                 mem_get_limiter_headroom(mlimiter_by_name("print")));
        return false;
    }
    // Replaces the whole writer, which also resets the fill level and the failure mark of the job
    // before.
    collector.writer = {.busy = true, .buffer = buffer};
    LOG_LINE(print_log_id, LOG_NOTICE, "Internal Page:memory malloc address = 0x%08x\n", buffer);
    return true;
}

void free_buffer()
{
    LOG_LINE(print_log_id, LOG_NOTICE, "Internal Page:memory free address = 0x%08x\n",
             collector.writer.buffer);
    mem_free(collector.writer.buffer);
    // Clears the busy flag along with the pointer, and so must come after the two uses of the
    // pointer above.
    collector.writer = {};
}

}  // namespace

void ipage_set_builder(std::uint8_t page_type, ipage_builder builder)
{
    // ipage_no_page is also the length of the table, so a type from there on would be written past
    // its end.
    DBG_ASSERT(page_type < ipage_no_page);
    collector.builders[page_type] = builder;
}

bool ipage_has_builder(std::uint32_t page_type)
{
    // The range is tested first, so that a type that is too large never indexes the table.
    return page_type < ipage_no_page && collector.builders[page_type];
}

bool ipage_is_busy()
{
    return collector.writer.busy || collector.interpreter_busy;
}

ipage_collect_result ipage_collect_page(std::uint8_t page_type, std::uint16_t product_id,
                                        ipage_language language)
{
    // Must come before the allocation, which overwrites the writer and with it the only pointer to
    // a buffer still being read.
    if (ipage_is_busy()) {
        LOG_LINE(print_log_id, LOG_NOTICE,
                 collector.writer.busy ? "Internal Page:buffer is busy,try later!!!!!!!!!!!\n"
                                       : "Internal Page:jux system is busy,try later!!!!!!!!!!!\n");
        return ipage_busy;
    }
    if (!allocate_buffer())
        return ipage_failed;
    LOG_LINE(print_log_id, LOG_NOTICE,
             "Internal Page:------------collect 0x%x start with time = %d\n", page_type,
             tx_time_get());
    ipage_page_count = 0;
    build(page_type, product_id, language);
    // The interpreter hasn't been told of the job yet, so the buffer can be freed here. The
    // limiter is left for the caller to stop.
    if (collector.writer.failed) {
        LOG_LINE(print_log_id, LOG_ERR, "Internal Page:job of type %d is incomplete, not printed\n",
                 page_type);
        free_buffer();
        return ipage_failed;
    }
    std::uint32_t total = collector.writer.used;  // the interpreter may free the buffer at once
    ipage_signal_ready();
    LOG_LINE(print_log_id, LOG_NOTICE,
             "Internal Page:============ collect info page end with total data = %d bytes,"
             "time = %d\n",
             total, tx_time_get());
    return ipage_collected;
}

void ipage_set_ready_listener(void (*listener)())
{
    collector.ready_listener = listener;
}

void ipage_signal_ready()
{
    // All state is set before the listener is called, because the reading may begin from that
    // moment.
    collector.bytes_read = 0;
    collector.interpreter_busy = ipage_page_count > 0;  // a job without pages is never taken up
    collector.read_pending = true;
    LOG_LINE(print_log_id, LOG_NOTICE,
             "Internal Page:set demo page flag to notice jux read to get data\n");
    if (collector.ready_listener)
        collector.ready_listener();
}

bool ipage_is_ready()
{
    return collector.read_pending;
}

std::int32_t ipage_read_page_data(void *buffer, std::int32_t maximum)
{
    ipage_writer &writer = collector.writer;
    // Gives at most what is left. With 1000 bytes and a maximum of 400, the calls return 400, 400
    // and 200, and the last one frees the job. With 800 bytes a third call is needed, which
    // returns 0. Needs a job that is ready, as bytes_read is reset only when the next one is
    // signalled.
    std::uint32_t count =
        std::min(static_cast<std::uint32_t>(maximum), writer.used - collector.bytes_read);
    std::memcpy(buffer, writer.buffer + collector.bytes_read, count);
    collector.bytes_read += count;
    if (count < static_cast<std::uint32_t>(maximum)) {
        collector.read_pending = false;
        free_buffer();
        mlimiter_stop(mlimiter_by_name("ipage_print"));
    }
    return static_cast<std::int32_t>(count);
}

void ipage_taken_up()
{
    collector.interpreter_busy = false;
}
