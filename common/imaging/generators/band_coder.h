// band_coder.h: codes bands of dots as JBIG images of one stripe. Pages that wait long take a
// quarter of the memory then.
//
// A band keeps its rows. How many they are is up to its source, such as strip_writer.cpp of the
// raster parsers or copy_bands.h of the copier.
#pragma once

#include "common/imaging/generators/buffers.h"
#include "common/imaging/generators/jbig_user.h"

class band_coder {
public:
    // Replaces the dots of a band, which has at least one row, by their code. Returns false, and
    // leaves the band as it is, when memory is short or the JBIG block refuses the image.
    bool code(PLANED &plane);

private:
    buffer_owner encode(strip rows);
    std::uint32_t encode_into(void *code, std::uint32_t room, strip rows);

    jbig_user<band_coder> jbig_;
};
