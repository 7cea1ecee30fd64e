// gz_file.h: reads a file of the printer's volumes, and inflates it when it is gzip-compressed.
#pragma once

#include <cstdint>

#include <zlib.h>

class gz_file {
public:
    explicit gz_file(const char *path);
    ~gz_file();
    gz_file(const gz_file &) = delete;
    gz_file &operator=(const gz_file &) = delete;

    bool is_open() const { return descriptor_ >= 0; }

    // Returns the number of bytes, fewer than `length` only at the end, or -1 for a fault.
    int read(void *buffer, std::uint32_t length);
    // What the fault was.
    const char *error() const { return error_; }

private:
    // Refills the input buffer. Returns false at the end of the file, and after a fault.
    bool fill();
    // These return 0, or -1 after a fault.
    int inflate_some();
    int drop_rest();
    int fail(const char *error);

    int descriptor_;
    z_stream stream_;  // for a plain file, only its pointers and counts are used
    bool compressed_ = false;
    bool in_member_ = false;  // a file may hold several compressed members, one after another
    const char *error_ = nullptr;
    std::uint8_t input_[4096];
};
