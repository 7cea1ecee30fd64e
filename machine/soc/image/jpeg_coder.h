// jpeg_coder.h: the arithmetic of the JPEG block, on libjpeg: baseline coding, one MCU row a step.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace machine {

using byte_vector = std::vector<std::byte>;

// What the header of a baseline file says.
struct jpeg_frame {
    struct plane {
        int across, down;                      // sampling factors
        int quantisation, dc_table, ac_table;  // numbers of its tables
    };
    struct huffman_table {
        std::array<std::uint8_t, 16> counts;  // of the codes of each length
        std::vector<std::uint8_t> symbols;
    };

    std::uint32_t width, height;
    std::vector<plane> planes;
    std::array<std::array<std::uint8_t, 64>, 4> quantisation;  // in zig-zag order
    std::array<huffman_table, 2> dc, ac;  // one without symbols stands for the standard table
    std::uint32_t restart_interval;       // 0: none
};

// A matrix of 3 x 3 factors, row after row, with 12 fraction bits. It turns R, G, B into Y, Cb, Cr
// in the encoder, and back in the decoder. Cb and Cr are offset by 128. It applies to pixels of
// three planes. Without one, pixels pass unchanged.
using jpeg_matrix = std::optional<std::array<int, 9>>;

enum class jpeg_fault { none, early_marker, bad_restart, bad_code, bad_header };

class jpeg_encoder {
public:
    jpeg_encoder(const jpeg_frame &frame, const jpeg_matrix &matrix);
    ~jpeg_encoder();

    // Each of these appends to `coded`, but nothing after a fault. The header comes first.
    void write_header(byte_vector &coded);
    // Rows beyond the frame's height are dropped. May change the pixels.
    void write_rows(std::span<std::byte> rows, std::size_t row_bytes, byte_vector &coded);
    // May come before the frame's last row: the image then ends with the current MCU row.
    void finish(byte_vector &coded);

    jpeg_fault fault() const;

private:
    struct library;
    std::unique_ptr<library> library_;
};

class jpeg_decoder {
public:
    // How rows are delivered: cut or padded to `row_bytes`, and padded to whole MCU rows.
    struct row_format {
        std::size_t row_bytes;
        std::uint32_t pad_value;  // a pixel before the matrix, its last plane in the lowest byte
        jpeg_matrix matrix;
    };
    enum class state { working, needs_input, complete, failed };

    explicit jpeg_decoder(const row_format &format);
    ~jpeg_decoder();

    void feed(std::span<const std::byte> coded);
    // Passes over so many of the bytes that are fed next.
    void skip(std::size_t count);
    // Decodes on. When it returns `working` or `complete`, `rows` has become the next MCU row;
    // `complete` comes with the last one.
    state run(byte_vector &rows);

    jpeg_fault fault() const;

private:
    struct library;
    std::unique_ptr<library> library_;
};

}  // namespace machine
