#include "common/files/archives/z_decompress_data.h"

#include <zlib.h>

#include "common/base/debug/logger.h"
#include "common/files/archives/z_memory.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_DPRINTF, 5);  // nothing else uses submodule 5

// Returns null, or a line that says why the block didn't fill the destination.
const char *inflate_all(z_stream &stream, std::uint32_t expected)
{
    if (inflate(&stream, Z_NO_FLUSH) != Z_STREAM_END)
        return "%s: Inflate returned an error\n";
    if (stream.avail_in > 0)
        LOG_LINE(log_id, LOG_WARNING,
                 "%s: warning - De-compress at end, but remaining data exists = %d\n",
                 "z_decompress_data", stream.avail_in);
    return stream.total_out == expected ? nullptr : "%s: De-compress failed\n";
}

}  // namespace

int z_decompress_data(const void *source, std::uint32_t source_length, void *destination,
                      std::uint32_t destination_length)
{
    z_stream stream = z_stream_in_memory();
    stream.next_in = static_cast<Bytef *>(const_cast<void *>(source));
    stream.avail_in = source_length;
    stream.next_out = static_cast<Bytef *>(destination);
    stream.avail_out = destination_length;

    const char *fault = "%s: Unable to init decompressor\n";
    if (inflateInit(&stream) == Z_OK) {
        fault = inflate_all(stream, destination_length);
        if (inflateEnd(&stream) != Z_OK && !fault)
            fault = "%s: Unable to close decompressor\n";
    }
    if (!fault)
        return 0;
    LOG_LINE(log_id, LOG_WARNING, fault, "z_decompress_data");
    return -1;
}
