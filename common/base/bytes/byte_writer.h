// byte_writer.h: a cursor that fills a buffer with a packet or a record.
//
// What doesn't fit is dropped and marks the writer as failed, for good. So a caller writes a whole
// message, and checks failed() once before it sends.
#pragma once

#include <algorithm>

#include "common/base/bytes/byte_reader.h"

class byte_writer {
public:
    explicit byte_writer(std::span<std::uint8_t> buffer) : buffer_{buffer} {}

    void u8(std::uint8_t value) { big_endian(value, 1); }
    void be16(std::uint16_t value) { big_endian(value, 2); }
    void be24(std::uint32_t value) { big_endian(value, 3); }
    void be32(std::uint32_t value) { big_endian(value, 4); }
    void le16(std::uint16_t value) { be16(__builtin_bswap16(value)); }
    void le32(std::uint32_t value) { be32(__builtin_bswap32(value)); }
    void le64(std::uint64_t value)
    {
        le32(static_cast<std::uint32_t>(value));
        le32(static_cast<std::uint32_t>(value >> 32));
    }

    void bytes(byte_span data)
    {
        std::span<std::uint8_t> room = take(data.size());
        std::copy_n(data.begin(), room.size(), room.begin());
    }
    void text(std::string_view text) { bytes(as_byte_span(text)); }
    void fill(std::size_t count, std::uint8_t value = 0)
    {
        for (std::uint8_t &byte : take(count))
            byte = value;
    }

    // A writer for `count` bytes whose values are known only later, such as a length field.
    byte_writer reserve(std::size_t count) { return byte_writer{take(count)}; }

    std::size_t size() const { return size_; }
    std::size_t left() const { return buffer_.size() - size_; }
    byte_span written() const { return buffer_.first(size_); }
    bool failed() const { return failed_; }

private:
    // The next `count` bytes of the buffer, or none when there are fewer.
    std::span<std::uint8_t> take(std::size_t count)
    {
        failed_ = failed_ || count > left();
        if (failed_)
            return {};
        size_ += count;
        return buffer_.subspan(size_ - count, count);
    }

    void big_endian(std::uint32_t value, std::size_t count)
    {
        std::size_t shift = 8 * count;
        for (std::uint8_t &byte : take(count)) {
            shift -= 8;
            byte = static_cast<std::uint8_t>(value >> shift);
        }
    }

    std::span<std::uint8_t> buffer_;
    std::size_t size_ = 0;
    bool failed_ = false;
};
