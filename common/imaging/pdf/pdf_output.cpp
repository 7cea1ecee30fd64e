/*
 * Passes a document's bytes on to a sink and counts them, so that the table at the end can tell
 * where each object begins. note_object() stores the count just before an object is written, and
 * print_xref_lines() prints what was stored. A failure is remembered, and write() then no longer
 * calls the sink.
 */
#include "common/imaging/pdf/pdf_output.h"

#include <cstdarg>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"

namespace {

constexpr std::uint32_t offsets_per_growth = 256;

}  // namespace

std::string pdf_points(std::uint32_t pixels, std::uint32_t dpi)
{
    // Rounds to the nearest hundredth: 2480 pixels at 300 dpi give (17856000 + 150) / 300 = 59520,
    // so 595.20. `dpi` mustn't be 0.
    const std::uint32_t hundredths = (pixels * pdf_points_per_inch * 100 + dpi / 2) / dpi;
    char text[16];
    dbg_snprintf(text, sizeof text, "%lu.%02lu", hundredths / 100, hundredths % 100);
    return text;
}

pdf_output::~pdf_output()
{
    mem_free(object_offsets_);
}

bool pdf_output::write(byte_span bytes)
{
    // Offsets have 32 bits, so a document that would outgrow them fails.
    has_failed_ = has_failed_ || bytes.size() > UINT32_MAX - offset_ || !output_(bytes);
    offset_ += static_cast<std::uint32_t>(bytes.size());
    return !has_failed_;
}

bool pdf_output::print(const char *format, ...)
{
    char text[256];
    std::va_list arguments;
    va_start(arguments, format);
    const std::size_t length = dbg_vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    DBG_ASSERT(length < sizeof text);
    return write(as_byte_span({text, length}));
}

void pdf_output::note_object(std::uint32_t number)
{
    if (number >= capacity_) {
        const std::uint32_t capacity = number + offsets_per_growth;
        void *larger = mem_realloc(object_offsets_, capacity * sizeof *object_offsets_);
        if (!larger)
            return fail();
        object_offsets_ = static_cast<std::uint32_t *>(larger);
        capacity_ = capacity;
    }
    object_offsets_[number] = offset_;
}

bool pdf_output::print_xref_lines(std::uint32_t objects)
{
    print("0000000000 65535 f\r\n");
    for (std::uint32_t number = 1; number < objects && !has_failed_; ++number)
        print("%010lu 00000 n\r\n", object_offsets_[number]);
    return !has_failed_;
}
