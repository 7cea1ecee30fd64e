// row_decoder.h: the rows in the data blocks of images and raster patterns.
//
//     none        each row, then padding up to a multiple of PadBytesMultiple
//     RLE         the same bytes in PackBits; runs may cross rows, but not blocks
//     delta row   for each row its length in two bytes, then changes to the delta row before it:
//                 a byte with count - 1 in its top three bits and an offset in the others, which
//                 goes on in further bytes when it is 31, and so many new bytes
//     JPEG        see jpeg.h
#pragma once

#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/graphics/device/memory.h"

enum XLcompressMode : std::uint8_t {
    eNoCompression,
    eRLECompression,
    eJPEGCompression,
    eDeltaRowCompression
};

// What the attributes of ReadImage and ReadRastPattern say.
struct XLrowBlock {
    int count;  // of rows
    XLcompressMode mode;
    int padBytesMultiple;
};

// The block must begin at `nextLine`, and end within the height.
XLrowBlock XLgetRowBlock(int nextLine, int height);

// The data of one operator. No read goes beyond it, and what is left is skipped at the end.
class XLdataBlock {
public:
    explicit XLdataBlock(std::uint32_t length) : unread(length) {}
    XLdataBlock(const XLdataBlock &) = delete;
    ~XLdataBlock() { skip(left()); }

    std::uint32_t left() const { return unread + in_hand.size(); }

    // From 1 to `most` bytes, valid until the next read. None at the end.
    byte_span take(std::size_t most);
    byte_span peek() const { return in_hand; }  // those that are at hand; may be none
    void skip(std::size_t count);               // as far as there are any

    // These report MissingData beyond the end, where bytes are 0.
    void read(std::span<std::uint8_t> to);
    std::uint8_t byte();

private:
    std::uint32_t unread;
    byte_span in_hand;
};

class XLrowDecoder {
public:
    // Before the first block. Reports InsufficientMemory; true to go on.
    bool start(std::size_t rowBytes);

    // Before each block, for any mode but JPEG. A multiple of 0 pads nothing.
    void beginBlock(XLcompressMode mode, int padBytesMultiple);

    // Valid until the next call. Reports MissingData or ExtraData: ask XLfailed().
    byte_span decodeRow(XLdataBlock &data);

private:
    void unpack(XLdataBlock &data, std::uint8_t *to, std::size_t count);

    PDIowned<std::uint8_t[]> rows;  // the delta row, then the row of the other modes
    std::size_t rowBytes = 0;
    std::size_t padding = 0;
    XLcompressMode mode = eNoCompression;

    std::size_t runLeft = 0;
    int runValue = 0;  // negative in a run of literal bytes
};
