// z_memory.h: has zlib work in the firmware's memory.
#pragma once

#include <zlib.h>

#include "common/memmgr/memory.h"

inline z_stream z_stream_in_memory()
{
    z_stream stream{};
    stream.zalloc = [](voidpf, uInt items, uInt size) -> voidpf { return mem_calloc(items, size); };
    stream.zfree = [](voidpf, voidpf block) { mem_free(block); };
    return stream;
}
