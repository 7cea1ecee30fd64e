/*
 * Supplies the parser and the operators with bytes, either from the innermost running stream or
 * from the channel. A stack of frames holds the levels: the channel is at the bottom, and streams
 * lie above it. Reads first leave the streams that are used up, so a caller can read across the
 * end of one without noticing. The event that ends the channel is stored in XLend.inputEvent, and
 * later reads return it without touching the channel again. Numbers, skips and growing buffers are
 * all built on the same two reads, of one byte and of a piece.
 */
#include "interpreter/languages/pclxl/reader.h"

#include <algorithm>
#include <array>

#include "interpreter/languages/input/input.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/events.h"

XLdataSourceState XLdataSource;

namespace {

// The channel, and the streams that run one inside the other.
constexpr std::size_t input_levels = 32;

struct {
    std::array<XLStreamFrame, input_levels> frames;
    // The index of the current level. At 0 the channel is read, and frames[0] belongs to it.
    std::size_t top;
} XLStreamStack;

// Leaves the streams that are used up. True when the next byte is a stream's.
bool reads_stream()
{
    // A loop, because the stream that called the finished one may itself have nothing left.
    while (XLisInStream() && XLtopFrame().unread.empty())
        --XLStreamStack.top;
    return XLisInStream();
}

byte_span XLstreamTake(std::size_t most)
{
    byte_span &unread = XLtopFrame().unread;
    // A piece ends with its stream: asking for 100 bytes when 30 are unread gives 30. Callers that
    // need them all go through take_all().
    byte_span piece = unread.first(std::min(most, unread.size()));
    unread = unread.subspan(piece.size());
    return piece;
}

// Notes the event that ended the input; 0 for none.
int note_end(int event)
{
    // This overwrites the event even with 0, so callers must first make sure that none has been
    // noted.
    XLend.inputEvent = event;
    return event;
}

// Calls use(piece) until it has had `count` bytes. False when the input ends first.
bool take_all(std::size_t count, auto use)
{
    while (count > 0) {
        byte_span piece = XLtakeBytes(count);
        if (piece.empty())
            return false;
        use(piece);
        count -= piece.size();
    }
    return true;
}

std::uint32_t read_number(int size)
{
    std::uint32_t value = 0;
    for (int i = 0; i < size; ++i) {
        int byte = XLreadByte();
        // A number cut off by the end of the input is 0, not the part that was read.
        if (byte < 0)
            return 0;
        // The bytes 34 12 give 0x1234. The cast keeps a fourth byte of 0x80 or more from being
        // shifted into the sign of an int.
        value |= static_cast<std::uint32_t>(byte) << 8 * i;
    }
    return value;
}

}  // namespace

void XLresetReader()
{
    XLStreamStack = {};
    XLdataSource = {};
}

XLStreamFrame &XLtopFrame()
{
    // The reference is to this one level. After a stream is pushed or left, it no longer means the
    // current level.
    return XLStreamStack.frames[XLStreamStack.top];
}

std::span<const XLStreamFrame> XLframes()
{
    return std::span(XLStreamStack.frames).first(XLStreamStack.top + 1);
}

bool XLisInStream()
{
    return XLStreamStack.top > 0;
}

bool XLpushStream(int stream, byte_span data)
{
    // With 32 levels, one of them the channel's, 31 streams can be nested.
    if (XLStreamStack.top + 1 == XLStreamStack.frames.size())
        return false;
    XLStreamStack.frames[++XLStreamStack.top] = {.stream = stream, .unread = data};
    return true;
}

void XLleaveStreams()
{
    XLStreamStack.top = 0;
}

bool XLclassAtLeast(int major, int minor)
{
    // Class 2.1 is compared as 21, so minor must stay below 10.
    return XLtopFrame().protocolClass >= 10 * major + minor;
}

int XLreadByte()
{
    if (reads_stream())
        return XLstreamTake(1)[0];
    int byte = XLend.inputEvent ? XLend.inputEvent : pclInput();
    return byte < 0 ? note_end(byte) : byte;
}

int XLpeekByte()
{
    // Unlike XLreadByte(), this doesn't leave a finished stream. It reports the end even when the
    // level below has more bytes.
    if (XLisInStream())
        return XLtopFrame().unread.empty() ? int{NODE_INPUT_EOJ} : XLtopFrame().unread[0];
    int byte = XLreadByte();
    // An event isn't a byte, so there is nothing to put back.
    if (byte >= 0)
        pclUngetChar();
    return byte;
}

std::uint16_t XLReadUint16()
{
    return read_number(2);
}

std::uint32_t XLReadUint32()
{
    return read_number(4);
}

byte_span XLtakeBytes(std::size_t most)
{
    if (reads_stream())
        return XLstreamTake(most);
    // The noted event is tested first, as note_end() would otherwise replace it.
    if (XLend.inputEvent || note_end(pclFillWindow()))
        return {};
    return pclInputTake(most);
}

bool XLreadBytes(std::span<std::uint8_t> bytes)
{
    auto to = bytes.begin();
    return take_all(bytes.size(), [&](byte_span piece) { to = std::ranges::copy(piece, to).out; });
}

bool XLskipBytes(std::size_t count)
{
    return take_all(count, [](byte_span) {});
}

std::span<std::uint8_t> XLbuffer::grow(std::size_t count)
{
    if (count == 0)
        return {};
    // Resizing may move the bytes, so the owner lets go of them and takes back whatever pointer
    // results, also after a failure. The size changes only on success.
    std::uint8_t *bytes = block.release();
    bool grown = PDIresizeArray(bytes, size + count);
    block.reset(bytes);
    if (!XLcheck(grown, XLerror::InsufficientMemory))
        return {};
    size += count;
    // Growing 10 bytes by 4 makes the size 14 and returns the 4 bytes from offset 10.
    return {bytes + size - count, count};
}

bool XLbuffer::append(byte_span more)
{
    std::span<std::uint8_t> room = grow(more.size());
    // Without room the span is empty, and nothing is copied.
    std::ranges::copy(more.first(room.size()), room.begin());
    return !XLfailed();
}

bool XLbuffer::appendInput(std::size_t count)
{
    std::span<std::uint8_t> room = grow(count);
    // The bytes of the job are consumed even when they can't be stored, so that reading goes on
    // behind them.
    if (room.empty())
        XLskipBytes(count);
    else
        XLreadBytes(room);
    return !XLfailed();
}

std::uint32_t XLReadDataLength()
{
    if (XLdataSource.isOpen)
        return XLreadLengthTag();
    XLreportError(XLerror::DataSourceNotOpen);
    return 0;
}

std::uint32_t XLreadLengthTag()
{
    int tag = XLreadByte();
    // FA 10 00 00 00 and FB 10 both mean 16 bytes.
    if (tag == XL_LONG_LENGTH || tag == XL_SHORT_LENGTH)
        return read_number(tag == XL_LONG_LENGTH ? 4 : 1);
    if (tag >= 0)
        DBGwarn(DBGPCLXL, "Illegal Tag while getting data length\n");
    return 0;
}

bool XLexpectData(std::uint32_t length)
{
    if (XLfailed())
        return false;
    std::uint32_t given = XLReadDataLength();
    // If 12 bytes are expected, 8 are reported as MissingData and 16 as ExtraData.
    return XLcheck(given == length, given < length ? XLerror::MissingData : XLerror::ExtraData);
}

void XLskipEmbeddedData()
{
    // Peeking leaves the byte in place when no data follows, since it then belongs to the next
    // attribute or operator.
    if (int tag = XLpeekByte(); tag == XL_LONG_LENGTH || tag == XL_SHORT_LENGTH)
        XLskipBytes(XLreadLengthTag());
}

int XLflushToUEL()
{
    if (XLend.inputEvent)
        return XLend.inputEvent;
    // The last byte goes back because it may be the first of the exit sequence. At position 0
    // there is none to return.
    if (pclInputPosition() != 0)
        pclUngetChar();
    int result = pclSkipToUEL();
    return result < 0 ? note_end(result) : NODE_EOJ_ABORTED;
}
