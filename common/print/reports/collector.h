// collector.h: collects the printer's own report pages in one buffer, as print data, and hands that
// to the page-description interpreter.
#pragma once

#include <cstdint>

#include "common/print/reports/writer/text.h"
#include "common/print/reports/writer/writer.h"

// How many pages the job being built prints. Builders raise it.
extern std::uint32_t ipage_page_count;

// Appends one or more pages. `product_id` is the printer's USB product number. The result is
// ignored.
using ipage_builder = int (*)(ipage_writer &writer, std::uint16_t product_id,
                              ipage_language language);
void ipage_set_builder(std::uint8_t page_type, ipage_builder builder);
bool ipage_has_builder(std::uint32_t page_type);

// Whether the job before still has the buffer, or the interpreter hasn't begun to print it.
bool ipage_is_busy();

enum ipage_collect_result : int {
    ipage_collected = 1,
    ipage_busy = 0,
    ipage_failed = -2,  // memory is short, or the job came out incomplete
};

// Builds a job and has the interpreter read it. Without a builder for the type, the job is empty.
ipage_collect_result ipage_collect_page(std::uint8_t page_type, std::uint16_t product_id,
                                        ipage_language language);

// --- for the interpreter's input

// The listener is called in the collecting thread, when a job has become ready.
void ipage_set_ready_listener(void (*listener)());
// Has the interpreter read what is in the buffer. ipage_collect_page() ends with it.
void ipage_signal_ready();
// Whether a job waits to be read, or is being read.
bool ipage_is_ready();
// Copies the next bytes of the job, and returns their number. A call that gives fewer than
// `maximum` frees the job, and stops the limiter "ipage_print".
std::int32_t ipage_read_page_data(void *buffer, std::int32_t maximum);
// Says that the interpreter has begun to print the job, or has given it up. The next job can be
// collected once this has been called and all data has been read.
void ipage_taken_up();
