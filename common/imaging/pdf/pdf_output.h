// pdf_output.h: the bytes of a PDF document. It counts them, and notes where each object begins,
// for the table at the document's end.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "common/base/bytes/byte_reader.h"

constexpr std::uint32_t pdf_xref_line_size = 20;  // of each line in that table
constexpr std::uint32_t pdf_points_per_inch = 72;

// A length in points, such as "595.20".
std::string pdf_points(std::uint32_t pixels, std::uint32_t dpi);

class pdf_output {
public:
    // Returns whether it has taken all the bytes.
    using sink = std::function<bool(byte_span bytes)>;

    explicit pdf_output(sink output) : output_{std::move(output)} {}
    ~pdf_output();
    pdf_output(const pdf_output &) = delete;

    // These return false once anything has failed: the document is then unusable.
    bool write(byte_span bytes);
    // The format is that of dbg_printf(). The text has at most 255 bytes.
    bool print(const char *format, ...);
    // Writes the table's lines for the objects 0 to `objects` - 1. All but 0 must have been noted.
    bool print_xref_lines(std::uint32_t objects);

    // The object with this number begins with what is written next.
    void note_object(std::uint32_t number);
    // Counts bytes of the document that the caller has written without this object.
    void count_bytes(std::uint32_t count) { offset_ += count; }
    std::uint32_t offset() const { return offset_; }
    void fail() { has_failed_ = true; }
    bool has_failed() const { return has_failed_; }

private:
    sink output_;
    std::uint32_t offset_ = 0;
    std::uint32_t *object_offsets_ = nullptr;  // by object number
    std::uint32_t capacity_ = 0;
    bool has_failed_ = false;
};
