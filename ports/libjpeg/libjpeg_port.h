// libjpeg_port.h: the JPEG library, with its errors as results. Its memory is the host's.
#pragma once

#include <csetjmp>
#include <cstdio>
#include <functional>
#include <vector>

#include <jpeglib.h>

#include "common/base/bytes/byte_reader.h"

// An error manager. Damaged scan data counts as an error; the library's other warnings are dropped.
class libjpeg_trap : public jpeg_error_mgr {
public:
    libjpeg_trap();

    // Returns false after an error. That jumps out of `calls`, which must therefore hold nothing
    // with a destructor.
    template <typename Calls>
    bool run(Calls calls)
    {
        if (setjmp(way_out_) != 0)
            return false;
        calls();
        return true;
    }
    // Within run(): an error of the caller's own.
    [[noreturn]] void fail(const char *reason);
    // What the library says of the last error.
    const char *message() const { return message_; }

private:
    std::jmp_buf way_out_;
    char message_[JMSG_LENGTH_MAX] = "";
};

// A decompression object. It needs a source.
struct libjpeg_reader : jpeg_decompress_struct {
    libjpeg_reader();
    ~libjpeg_reader() { jpeg_destroy_decompress(this); }
    libjpeg_reader(const libjpeg_reader &) = delete;

    libjpeg_trap trap;
};

// Writes baseline files of grey or RGB rows. Its functions return false after an error.
class libjpeg_writer : private jpeg_destination_mgr {
public:
    struct format {
        int width, height, planes, quality;
        int x_density = 0, y_density = 0;  // in dots per inch; 0: unknown
    };
    // Takes a full buffer, or the end of the file. Returns the next buffer; none is an error.
    using sink =
        std::function<std::span<std::uint8_t>(std::span<std::uint8_t> coded, bool is_last)>;

    explicit libjpeg_writer(sink output);
    ~libjpeg_writer() { jpeg_destroy_compress(&coder_); }
    libjpeg_writer(const libjpeg_writer &) = delete;

    // Drops an image that isn't finished. `buffer` is the first one for the coded data.
    bool start(const format &image, std::span<std::uint8_t> buffer);
    // Before the first row: a segment such as JPEG_APP0 + 1.
    bool write_marker(int marker, byte_span data);
    bool write_row(const std::uint8_t *pixels);
    // After the last row, or earlier after a whole MCU row: the file's header then names more rows
    // than there are.
    bool finish();

    int rows_written() const { return static_cast<int>(coder_.next_scanline); }
    int mcu_height() const { return coder_.max_v_samp_factor * DCTSIZE; }
    const char *message() const { return trap_.message(); }

private:
    void use_buffer(std::span<std::uint8_t> buffer);

    sink output_;
    libjpeg_trap trap_;
    jpeg_compress_struct coder_{};
    std::span<std::uint8_t> buffer_;
};

// Turns a file clockwise without decoding it, and drops a partial last MCU row. Empty when that
// fails. It blocks, so firmware threads make it an outside call.
std::vector<std::uint8_t> libjpeg_turn_clockwise(byte_span file);
