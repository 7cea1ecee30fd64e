// pdf_file.h: what writer, reader and commands share: files, and the handle of an open document.
#pragma once

#include <span>

#include "common/imaging/pdf/jpg2pdf.h"

struct file_closer {
    void operator()(std::FILE *file) const { std::fclose(file); }
};
using file_owner = std::unique_ptr<std::FILE, file_closer>;

// A file that is open for reading, or the reason why it isn't.
struct input_file {
    explicit input_file(const char *path);

    file_owner stream;
    std::uint32_t size = 0;
    int error = 0;  // a pdf_error
};

struct pdf_id_t {
    struct image_entry {
        std::uint32_t length, dataOffset;
        char *name;  // owned, or null
    };

    pdf_id_t(file_owner file, jpg2pdf_mode mode);
    ~pdf_id_t();

    file_owner fp;
    jpg2pdf_mode mode;
    // For JPG2PDF_MODE_WRAP:
    pdf_writer writer;
    std::uint32_t announced_length = 0;  // of a JPEG file that the caller writes into `fp`
    // For JPG2PDF_MODE_UNWRAP:
    std::span<image_entry> imageTable;  // by page; owned
};
