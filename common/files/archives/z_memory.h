// z_memory.h: what our users of zlib share: the firmware's memory, and the gzip format.
#pragma once

#include <string_view>

#include <zlib.h>

#include "common/base/memory/memory.h"

// Asks for the largest window, and for gzip's header and checksum around the data.
constexpr int gzip_window = MAX_WBITS + 16;

// Gzip data begin with two magic bytes and the compression method, which is always the same.
constexpr std::string_view gzip_start = "\x1F\x8B\x08";
constexpr std::string_view gzip_magic = gzip_start.substr(0, 2);

// A stream for inflateInit() or deflateInit(), which allocates from the firmware's memory.
inline z_stream z_stream_in_memory()
{
    z_stream stream{};
    stream.zalloc = [](voidpf, uInt items, uInt size) -> voidpf { return mem_calloc(items, size); };
    stream.zfree = [](voidpf, voidpf block) { mem_free(block); };
    return stream;
}
