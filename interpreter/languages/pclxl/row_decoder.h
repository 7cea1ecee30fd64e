// row_decoder.h: the rows in the data blocks of images and raster patterns.
//
//     none        each row, then padding up to a multiple of PadBytesMultiple
//     RLE         the same bytes in PackBits; runs may cross rows, but not blocks
//     delta row   for each row its length in two bytes, then changes to the delta row before it.
//                 A change is a byte with count - 1 in its top three bits and an offset from the
//                 last change in the others, and `count` new bytes. To an offset of 31, further
//                 bytes are added, up to the first that isn't 255.
//     JPEG        see jpeg.h
#pragma once

#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/graphics/device/memory.h"

// The values of CompressMode.
enum XLcompressMode : std::uint8_t {
    eNoCompression,
    eRLECompression,
    eJPEGCompression,
    eDeltaRowCompression
};

// Whether the attribute ColorMapping of BeginImage or BeginRastPattern announces indexes of the
// palette.
bool XLisIndexedImage();

// What the attributes of ReadImage and ReadRastPattern say.
struct XLrowBlock {
    int count;  // of rows
    XLcompressMode mode;
    int padBytesMultiple;  // 0 pads nothing
};

// Reports IllegalAttributeValue unless the block begins at `nextLine` and ends within the height.
XLrowBlock XLgetRowBlock(int nextLine, int height);

// The data of one operator. No read goes beyond it, and what is left is skipped at the end.
class XLdataBlock {
public:
    explicit XLdataBlock(std::uint32_t length) : unread(length) {}
    XLdataBlock(const XLdataBlock &) = delete;
    ~XLdataBlock() { skip(left()); }

    std::uint32_t left() const { return unread + buffered.size(); }

    // From 1 to `most` bytes, valid until the next read. None at the end.
    byte_span take(std::size_t most);
    byte_span peek() const { return buffered; }  // those that are buffered; may be none
    void skip(std::size_t count);                // as far as there are any

    // These report MissingData beyond the end, where bytes are 0.
    void read(std::span<std::uint8_t> to);
    std::uint8_t byte();

private:
    std::uint32_t unread;
    byte_span buffered;
};

// Value number `index` of a decoded row. The first value is in the highest bits of the first byte.
constexpr int XLrowValue(const std::uint8_t *row, std::size_t index, unsigned bits)
{
    std::size_t per_byte = 8 / bits;
    return row[index / per_byte] >> (8 - bits - index % per_byte * bits) & ((1 << bits) - 1);
}

// Gets a decoded row, without its padding. The bytes are valid during the call.
using XLrowTaker = void (*)(byte_span row);

class XLrowDecoder {
public:
    // Before the first block. Reports InsufficientMemory; true to go on.
    bool start(int valuesPerRow, int bitsPerValue);

    // Calls take(row) for each row of a block of any mode but JPEG. False when the job is
    // cancelled, and after an error, such as MissingData or ExtraData.
    bool decodeBlock(XLdataBlock &data, const XLrowBlock &block, XLrowTaker take);

private:
    void XLprepareRowDecoding(const XLrowBlock &block);
    byte_span decodeRow(XLdataBlock &data);
    void unpack(XLdataBlock &data, std::uint8_t *to, std::size_t count);

    PDIowned<std::uint8_t[]> rows;  // the delta row, then the row of the other modes
    std::size_t rowBytes = 0;
    std::size_t padding = 0;
    XLcompressMode mode = eNoCompression;

    std::size_t runLeft = 0;
    int runValue = 0;  // negative in a run of literal bytes
};
