// z_memory.h: what our users of zlib share: the firmware's memory, and the gzip format.
#pragma once

#include <zlib.h>

#include "common/base/memory/memory.h"

// Asks for the largest window, and for gzip's header and checksum around the data.
constexpr int gzip_window = MAX_WBITS + 16;

// A stream for inflateInit() or deflateInit(), which allocates from the firmware's memory.
inline z_stream z_stream_in_memory()
{
    z_stream stream{};
    stream.zalloc = [](voidpf, uInt items, uInt size) -> voidpf { return mem_calloc(items, size); };
    stream.zfree = [](voidpf, voidpf block) { mem_free(block); };
    return stream;
}
