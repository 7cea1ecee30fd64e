/*
 * Inflates a member that stays in the caller's memory, and keeps one zlib stream between reads so
 * that reading on costs no repeated work. A read first brings the stream to the wanted position,
 * by restarting it when that lies behind and by inflating into a scratch buffer when it lies
 * ahead, and then inflates into the caller's buffer. The count of bytes produced since the last
 * restart ties these steps together.
 */
#include "common/files/datafs/datafs_zlib.h"

#include <algorithm>
#include <limits>

namespace {

constexpr int any_header = MAX_WBITS + 32;  // the largest window, after a gzip or a zlib header

}  // namespace

datafs_zstream_t::datafs_zstream_t(const void *member, std::uint64_t stored_length)
    : member_{member}, stored_length_{stored_length}
{
    // The hooks and the object's address must be set before inflateInit2(), which already
    // allocates through them.
    stream_.zalloc = allocate;
    stream_.zfree = release;
    stream_.opaque = this;
    is_ready_ = inflateInit2(&stream_, any_header) == Z_OK && restart();
}

datafs_zstream_t::~datafs_zstream_t()
{
    // This is also reached when inflateInit2() failed; the state is then null and zlib merely
    // returns an error.
    inflateEnd(&stream_);
}

mem_owner<datafs_zstream_t> datafs_zstream_t::open(const void *member, std::uint64_t stored_length)
{
    mem_owner<datafs_zstream_t> opened{new (mem_system) datafs_zstream_t{member, stored_length}};
    if (opened && !opened->is_ready_)
        opened.reset();
    return opened;
}

voidpf datafs_zstream_t::allocate(voidpf stream, uInt count, uInt size)
{
    if (!static_cast<datafs_zstream_t *>(stream)->is_whole() || count == 0 || size == 0)
        return nullptr;
    return mem_calloc(count, size);
}

void datafs_zstream_t::release(voidpf stream, voidpf block)
{
    if (static_cast<datafs_zstream_t *>(stream)->is_whole())
        mem_free(block);
}

bool datafs_zstream_t::restart()
{
    // zlib counts its input in a uInt, and the cast below would cut a longer length short.
    if (stored_length_ > std::numeric_limits<uInt>::max())
        return false;
    stream_.next_in = static_cast<Bytef *>(const_cast<void *>(member_));
    stream_.avail_in = static_cast<uInt>(stored_length_);
    produced_ = 0;
    at_end_ = false;
    return inflateReset2(&stream_, any_header) == Z_OK;
}

std::int64_t datafs_zstream_t::read(std::uint64_t position, void *buffer, std::uint32_t length)
{
    // Skipped data is inflated into this. All streams share it, since datafs.cpp reads them with
    // its lock held.
    static std::uint8_t scratch[1024];
    // At exactly the produced count the stream simply goes on.
    if (position < produced_ && !restart())
        return -1;
    while (produced_ < position) {
        std::uint64_t left = position - produced_;
        std::int64_t skipped = inflate_next(
            scratch, static_cast<std::uint32_t>(std::min<std::uint64_t>(left, sizeof(scratch))));
        // Zero means that the content ends before the position, so the read gives 0 bytes; -1
        // passes the damage on.
        if (skipped <= 0)
            return skipped;
    }
    return inflate_next(buffer, length);
}

std::int64_t datafs_zstream_t::inflate_next(void *buffer, std::uint32_t length)
{
    stream_.next_out = static_cast<Bytef *>(buffer);
    stream_.avail_out = length;
    while (stream_.avail_out > 0 && !at_end_) {
        // Input that runs out early makes no progress here, and zlib's Z_BUF_ERROR then ends the
        // loop as damage.
        int status = inflate(&stream_, Z_SYNC_FLUSH);
        // For a gzip member this comes only after the checksum and size have matched. The flag
        // stays set, so later calls give 0 bytes until a restart.
        at_end_ = status == Z_STREAM_END;
        if (status != Z_OK && !at_end_)
            return -1;
    }
    produced_ += length - stream_.avail_out;
    return length - stream_.avail_out;
}
