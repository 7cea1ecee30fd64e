// reader_at.h: reads font data at an offset that the data itself may have given.
#pragma once

#include "common/base/bytes/byte_reader.h"

// A reader for what follows the offset. It has failed when that lies beyond the data.
inline byte_reader readerAt(byte_span data, std::size_t offset)
{
    byte_reader reader{data};
    reader.skip(offset);
    return reader;
}
