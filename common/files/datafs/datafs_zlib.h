// datafs_zlib.h: random access to the inflated content of a gzip member.
#pragma once

#include <cstdint>

#include <zlib.h>

#include "common/base/memory/memory.h"

class datafs_zstream_t {
public:
    // Null when memory is short.
    static mem_owner<datafs_zstream_t> open(const void *member, std::uint64_t stored_length);
    ~datafs_zstream_t();
    datafs_zstream_t(const datafs_zstream_t &) = delete;
    datafs_zstream_t &operator=(const datafs_zstream_t &) = delete;

    // Inflates up to `length` bytes from `position` on. Reading forward is fast; reading backward
    // restarts the stream. Returns fewer only at the end, or -1 for a damaged member.
    std::int64_t read(std::uint64_t position, void *buffer, std::uint32_t length);

private:
    datafs_zstream_t(const void *member, std::uint64_t stored_length);
    bool restart();
    std::int64_t inflate_next(void *buffer, std::uint32_t length);

    // zlib hands this object back when it wants memory. It gets none if a marker was overwritten.
    static constexpr std::uint32_t good_start = 0x45E1A4CD;
    static constexpr std::uint32_t good_end = 0xE2005DA7;
    bool is_whole() const { return start_marker_ == good_start && end_marker_ == good_end; }
    static voidpf allocate(voidpf stream, uInt count, uInt size);
    static void release(voidpf stream, voidpf block);

    std::uint32_t start_marker_ = good_start;
    const void *member_;
    std::uint64_t stored_length_;
    z_stream stream_{};
    bool is_ready_ = false;
    bool at_end_ = false;
    std::uint64_t produced_ = 0;
    std::uint32_t end_marker_ = good_end;
};
