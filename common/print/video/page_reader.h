// page_reader.h: gives the rows of a page from the top, as the video block takes them, whatever
// bands they are stored in: plain or JBIG, with 1, 2 or 4 bits a dot. 4 bits are reduced to 2.
//
// What the bands don't cover is white, and so is everything after a band that can't be read.
#pragma once

#include <cstdint>

#include "common/pages/job/print_records.h"

struct jbig_handle_t;

class page_reader {
public:
    // Reads the first `width` dots of each row.
    page_reader(const plane_node *first_band, std::uint32_t width);
    ~page_reader();
    page_reader(const page_reader &) = delete;
    page_reader &operator=(const page_reader &) = delete;

    // The most bytes from one row to the next.
    static constexpr std::uint32_t stride_for(std::uint32_t width) { return (width + 1) / 2; }

    std::uint32_t bits_per_dot() const { return stored_bits_ == 1 ? 1 : 2; }
    std::uint32_t stride() const { return stride_; }
    // Fills `rows` times stride() bytes.
    void read(std::uint8_t *to, std::uint32_t rows);
    bool failed() const { return failed_; }

private:
    bool begin_band();
    bool read_from_band(std::uint8_t *to, std::uint32_t rows);
    void end_band();
    void copy_rows(std::uint8_t *to, std::uint32_t rows) const;
    bool start_decoder();
    bool decode_rows(std::uint8_t *to, std::uint32_t rows);

    const plane_node *band_;
    std::uint32_t row_in_band_ = 0;
    std::uint32_t stored_bits_;
    std::uint32_t stride_;
    jbig_handle_t *decoder_ = nullptr;  // held from the first JBIG band on
    bool failed_ = false;
};
