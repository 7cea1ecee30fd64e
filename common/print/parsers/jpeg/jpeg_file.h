// jpeg_file.h: takes one JPEG file out of a print stream. Nothing announces its length, so its
// segments are followed to the end-of-image marker, or to the end of the data if it lacks only
// that.
#pragma once

#include "common/print/parsers/support/parser_job.h"

struct jpeg_file {
    mem_owner<std::uint8_t> data;
    std::size_t size = 0;

    byte_span bytes() const { return {data.get(), size}; }
};

// A file that ends within its picture gets an end marker. Without data when it ends elsewhere, is
// too large or has too many scans, or when the job is cancelled.
jpeg_file jpeg_receive_file(parser_job &job);

// Drops what the host sends without a pause, up to the end of the job.
void jpeg_skip_appendix(parser_job &job);
