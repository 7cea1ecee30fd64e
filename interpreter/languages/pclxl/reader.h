// reader.h: the bytes of a PCL XL job, from the channel or from the user-defined streams that run.
//
// Each level of input has its own header and parser state. A stream is left when a byte is wanted
// beyond its end. The end of the channel is noted in XLend and makes XLfailed() true; from then on
// numbers read as 0.
#pragma once

#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/graphics/device/memory.h"

enum XLParserState : std::uint8_t {
    XLS_HEADER,
    XLS_OUTSIDE_SESSION,
    XLS_STREAM_DEF,
    XLS_SESSION,
    XLS_PAGE,
    XLS_FONT_HEADER,
    XLS_CHAR_DEF,
    XLS_IMAGE,
    XLS_RAST_PATTERN,
};

// The tags before an attribute's id and before the length of data, each in a long and a short form.
enum XLprefixTag : std::uint8_t {
    XL_SHORT_ID = 0xf8,
    XL_LONG_ID = 0xf9,
    XL_LONG_LENGTH = 0xfa,
    XL_SHORT_LENGTH = 0xfb,
};

constexpr int XL_NO_STREAM = -1;

struct XLStreamFrame {
    XLParserState state = XLS_HEADER;
    XLParserState savedState = XLS_HEADER;  // to return to when a definition ends
    int protocolClass = 0;                  // 21 for class 2.1
    int stream = XL_NO_STREAM;              // its index; none at the level of the channel
    byte_span unread;                       // of the stream
    std::uint32_t XLoperatorPosition = 0;   // operators since the header
};

void XLresetReader();

XLStreamFrame &XLtopFrame();
std::span<const XLStreamFrame> XLframes();  // the channel's level comes first
bool XLisInStream();

// False when the levels are used up. The bytes must stay until the level is left.
bool XLpushStream(int stream, byte_span data);
void XLleaveStreams();

bool XLclassAtLeast(int major, int minor);

// The next byte, or the negative event that ended the input.
int XLreadByte();

// The same, but the byte stays. At the end of a stream the result is negative too.
int XLpeekByte();

// Numbers with the low byte first, as the only binding that is supported has them.
std::uint16_t XLReadUint16();
std::uint32_t XLReadUint32();

// False when the input ends first. These go on reading after an error.
bool XLreadBytes(std::span<std::uint8_t> bytes);
bool XLskipBytes(std::size_t count);

// From 1 to `most` bytes without a copy, valid until the next read. None at the end of the input.
byte_span XLtakeBytes(std::size_t most);

// Bytes in the interpreter's memory. Appending is false after an error, such as
// InsufficientMemory.
class XLbuffer {
public:
    bool append(byte_span more);
    bool appendInput(std::size_t count);  // takes these bytes of the job after an error too
    byte_span bytes() const { return {block.get(), size}; }

private:
    std::span<std::uint8_t> grow(std::size_t count);  // returns the new bytes, or none

    PDIowned<std::uint8_t[]> block;
    std::size_t size = 0;
};

// Between OpenDataSource and CloseDataSource, operators may have data behind them.
struct XLdataSourceState {
    bool isOpen = false;
    bool lowByteFirst = false;  // for points and scan lines
};

extern XLdataSourceState XLdataSource;

// Reads the length of the data that follows an operator. It is 0 for a bad tag, and without a data
// source, which is reported as DataSourceNotOpen.
std::uint32_t XLReadDataLength();

// The same for PassThrough, which needs no data source.
std::uint32_t XLreadLengthTag();

// Reads the length, and reports MissingData or ExtraData when it is another. True to go on.
bool XLexpectData(std::uint32_t length);

// For an operator that fails before reading its data: that data might contain a universal exit
// language, which must not end the job.
void XLskipEmbeddedData();

// Drops the channel's bytes up to the next universal exit language, which may have begun with the
// last one read. Returns NODE_EOJ_ABORTED, or the event that ended the input.
int XLflushToUEL();
