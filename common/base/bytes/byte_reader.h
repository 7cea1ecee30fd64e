// byte_reader.h: a cursor over bytes that came from outside: packets, print data, files.
//
// A read past the end gives zeros and marks the reader as failed, for good. So a parser reads a
// whole record, and checks failed() once before it acts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

using byte_span = std::span<const std::uint8_t>;

inline byte_span as_byte_span(std::string_view text)
{
    return {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()};
}

inline std::string_view as_text(byte_span bytes)
{
    return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

class byte_reader {
public:
    explicit byte_reader(byte_span data) : data_{data} {}

    std::uint8_t u8() { return big_endian(1); }
    std::uint16_t be16() { return big_endian(2); }
    std::uint32_t be24() { return big_endian(3); }
    std::uint32_t be32() { return big_endian(4); }
    std::uint16_t le16() { return __builtin_bswap16(be16()); }
    std::uint32_t le32() { return __builtin_bswap32(be32()); }
    std::uint64_t le64()
    {
        std::uint64_t low = le32();
        return low | std::uint64_t{le32()} << 32;
    }

    // The next `count` bytes, or none when there are fewer.
    byte_span bytes(std::size_t count)
    {
        if (count > left()) {
            fail();
            return {};
        }
        position_ += count;
        return data_.subspan(position_ - count, count);
    }
    std::string_view text(std::size_t count) { return as_text(bytes(count)); }
    void skip(std::size_t count) { bytes(count); }

    // A reader for a record of `count` bytes within this one. It has failed if this one has.
    byte_reader nested(std::size_t count)
    {
        byte_reader inner{bytes(count)};
        inner.failed_ = failed_;
        return inner;
    }

    std::size_t position() const { return position_; }
    std::size_t left() const { return data_.size() - position_; }
    byte_span rest() const { return data_.subspan(position_); }

    bool failed() const { return failed_; }
    // For a parser that finds a bad value. Nothing is left to read afterwards, so loops end.
    void fail()
    {
        failed_ = true;
        position_ = data_.size();
    }

private:
    std::uint32_t big_endian(std::size_t count)
    {
        std::uint32_t value = 0;
        for (std::uint8_t byte : bytes(count))
            value = value << 8 | byte;
        return value;
    }

    byte_span data_;
    std::size_t position_ = 0;
    bool failed_ = false;
};
