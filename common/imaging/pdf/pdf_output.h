// pdf_output.h: the bytes of a PDF document. It counts them, and notes where each object begins,
// for the table at the document's end.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "common/base/bytes/byte_reader.h"

constexpr std::uint32_t pdf_xref_line_size = 20;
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
    bool print(const char *format, ...);
    // An object begins here.
    void note_object(std::uint32_t number);
    // The lines of the objects from 0 on.
    bool print_xref_lines(std::uint32_t objects);

    // For a caller that has written so many bytes past the sink.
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
