#include "interpreter/languages/pclxl/row_decoder.h"

#include <algorithm>
#include <cstring>

#include "interpreter/host/cancel.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/reader.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

constexpr std::size_t most_padding = 3;

// PackBits. The control bytes below no_operation begin literal bytes, those above it a repeated
// one.
constexpr int no_operation = 128;
constexpr std::size_t longest_run = 128;

constexpr std::size_t run_length(int control)
{
    return control < no_operation ? control + 1 : 257 - control;
}

void report_overflow(const char *message)
{
    DBGwarn(DBGPCL, "%s", message);
    XLreportError(XLerror::ExtraData);
}

void apply_delta_row(XLdataBlock &data, std::span<std::uint8_t> row)
{
    constexpr std::size_t long_offset = 31;  // all bits of an offset
    std::uint32_t length = data.byte();
    length |= data.byte() << 8;
    if (!XLcheck(length <= data.left(), XLerror::MissingData))
        return;
    std::uint32_t end = data.left() - length;
    while (data.left() > end && !row.empty() && !XLfailed()) {
        std::uint8_t command = data.byte();
        std::size_t count = (command >> 5) + 1, offset = command & long_offset;
        bool continues = offset == long_offset;
        while (continues) {
            std::uint8_t more = data.byte();
            offset += more;
            continues = more == 255;
        }
        if (offset > row.size())
            return report_overflow("XL image relOffset overflows\n");
        if (offset + count > row.size())
            return report_overflow("XL image literalCount overflows\n");
        data.read(row.subspan(offset, count));
        row = row.subspan(offset + count);
    }
    if (data.left() > end)
        data.skip(data.left() - end);
}

// The fast path of PackBits, for the short runs of a photograph. Each run is written in pieces of a
// fixed size, and the next run overwrites the excess. So it stops a longest run before the end of
// the input or of the row. Returns the bytes written, which are fewer than `room`.
std::size_t unpack_whole_runs(XLdataBlock &data, std::uint8_t *to, std::size_t room)
{
    constexpr std::size_t piece = 32;
    const byte_span input = data.peek();
    std::size_t read = 0, written = 0;
    while (read + longest_run < input.size() && written + longest_run < room) {
        int control = input[read++];
        if (control == no_operation)
            continue;
        bool is_literal = control < no_operation;
        std::size_t length = run_length(control);
        for (std::size_t i = 0; i < length; i += piece)
            if (is_literal)
                std::memcpy(to + written + i, &input[read + i], piece);
            else
                std::memset(to + written + i, input[read], piece);
        read += is_literal ? length : 1;
        written += length;
    }
    data.skip(read);
    return written;
}

}  // namespace

bool XLisIndexedImage()
{
    return XLgetAttrUbyte(XLattr::ColorMapping, eIndexedPixel) == eIndexedPixel;
}

XLrowBlock XLgetRowBlock(int nextLine, int height)
{
    using enum XLattr;
    constexpr int highest_multiple = 4;  // which is also the usual one
    int first = XLgetAttrUint16(StartLine);
    XLrowBlock block{XLgetAttrUint16(BlockHeight),
                     XLcompressMode(XLgetAttrUbyte(CompressMode, eDeltaRowCompression)),
                     XLhasAttr(PadBytesMultiple)
                         ? XLgetAttrUbyte(PadBytesMultiple, highest_multiple)
                         : highest_multiple};
    if (XLhasAttr(BlockByteLength))
        XLgetAttrUint32(BlockByteLength);  // checks the type; the length before the data counts
    XLcheck(first == nextLine && first + block.count <= height, XLerror::IllegalAttributeValue);
    return block;
}

byte_span XLdataBlock::take(std::size_t most)
{
    if (buffered.empty() && unread > 0) {
        buffered = XLtakeBytes(unread);
        unread = buffered.empty() ? 0 : unread - buffered.size();
    }
    byte_span taken = buffered.first(std::min(most, buffered.size()));
    buffered = buffered.subspan(taken.size());
    return taken;
}

void XLdataBlock::skip(std::size_t count)
{
    while (count > 0 && left() > 0)
        count -= take(count).size();
}

void XLdataBlock::read(std::span<std::uint8_t> to)
{
    while (!to.empty() && left() > 0) {
        byte_span taken = take(to.size());
        std::ranges::copy(taken, to.begin());
        to = to.subspan(taken.size());
    }
    std::ranges::fill(to, 0);
    if (!to.empty() && !XLfailed())
        XLreportError(XLerror::MissingData);
}

std::uint8_t XLdataBlock::byte()
{
    if (!buffered.empty())
        return take(1)[0];
    std::uint8_t value;
    read({&value, 1});
    return value;
}

bool XLrowDecoder::start(int valuesPerRow, int bitsPerValue)
{
    rowBytes = (valuesPerRow * bitsPerValue + 7) / 8;
    rows = PDInewArray<std::uint8_t>(2 * rowBytes + most_padding, PDI_MEM_RASTER);
    return XLcheck(rows != nullptr, XLerror::InsufficientMemory);
}

bool XLrowDecoder::decodeBlock(XLdataBlock &data, const XLrowBlock &block, XLrowTaker take)
{
    XLprepareRowDecoding(block);
    for (int y = 0; y < block.count; ++y) {
        byte_span row = decodeRow(data);
        if (XLfailed() || hostYieldAndCheckCancel())
            return false;
        take(row);
    }
    return true;
}

void XLrowDecoder::XLprepareRowDecoding(const XLrowBlock &block)
{
    int multiple = block.padBytesMultiple;
    mode = block.mode;
    padding = multiple > 0 ? (multiple - rowBytes % multiple) % multiple : 0;
    DBGassert(padding <= most_padding);
    runLeft = 0;
}

void XLrowDecoder::unpack(XLdataBlock &data, std::uint8_t *to, std::size_t count)
{
    while (count > 0) {
        if (runLeft == 0) {
            std::size_t done = unpack_whole_runs(data, to, count);
            to += done;
            count -= done;
            if (XLfailed())
                return;
            int control = data.byte();
            if (control == no_operation)
                continue;
            runLeft = run_length(control);
            runValue = control < no_operation ? -1 : data.byte();
        }
        std::size_t part = std::min(count, runLeft);
        if (runValue < 0)
            data.read({to, part});
        else
            std::memset(to, runValue, part);
        to += part;
        count -= part;
        runLeft -= part;
    }
}

byte_span XLrowDecoder::decodeRow(XLdataBlock &data)
{
    std::span row(&rows[mode == eDeltaRowCompression ? 0 : rowBytes], rowBytes);
    if (mode == eDeltaRowCompression)
        apply_delta_row(data, row);
    else if (mode == eRLECompression)
        unpack(data, row.data(), rowBytes + padding);
    else
        data.read({row.data(), rowBytes + padding});
    return row;
}
