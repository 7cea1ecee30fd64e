// A job, and each stream that it runs, begins with a header line:
//
//     ) HP-PCL XL;2;1;any comment<LF>
//
// Its first byte is the binding, and the digits are the protocol class.
#include "interpreter/languages/pclxl/parser.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "interpreter/graphics/page/page_context.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/input/input.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/font_download.h"
#include "interpreter/languages/pclxl/operators.h"
#include "interpreter/languages/pclxl/page.h"
#include "interpreter/languages/pclxl/passage.h"
#include "interpreter/languages/pclxl/reports.h"
#include "interpreter/languages/pclxl/session.h"
#include "interpreter/languages/pclxl/streams.h"
#include "interpreter/languages/pclxl/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

constexpr int escape = 0x1b;
constexpr int low_byte_first = ')';
constexpr int highest_class = 30;

void skip_through(int last)
{
    while (XLpeekByte() >= 0 && XLreadByte() != last) {
    }
}

// A stream's header ends with the stream: the bytes that follow are its caller's.
void read_header_line()
{
    std::array<char, 16> XLheaderBuffer{};
    std::size_t length = 0;
    while (XLpeekByte() >= 0) {
        int byte = XLreadByte();
        if (byte == '\n')
            break;
        if (length < XLheaderBuffer.size())
            XLheaderBuffer[length++] = static_cast<char>(byte);
    }

    // What follows the binding, such as " HP-PCL XL;2;1;".
    std::string_view line(XLheaderBuffer.data(), XLheaderBuffer.size());
    int major = line[11] - '0', minor = line[13] - '0';
    int protocol_class = 10 * major + std::clamp(minor, 0, 9);
    XLcheck(line[10] == ';' && line[12] == ';', XLerror::IllegalStreamHeader);
    XLcheck(line.substr(1, 9) == "HP-PCL XL", XLerror::UnsupportedClassName);
    if (!XLcheck(protocol_class <= highest_class, XLerror::UnsupportedProtocol))
        return;

    // A CR may follow the line, or a zero in its place unless this is a stream.
    if (int next = XLpeekByte(); next == '\r' || (next == 0 && !XLisInStream()))
        XLreadByte();
    XLtopFrame().protocolClass = protocol_class;
    // A stream begins in the state of its caller.
    std::span<const XLStreamFrame> levels = XLframes();
    XLtopFrame().state = XLisInStream() ? levels[levels.size() - 2].state : XLS_OUTSIDE_SESSION;
}

// A universal exit language and PJL lines may stand before the header.
void read_header(int first)
{
    if (first == escape)
        skip_through('X');
    else if (first == '@')
        skip_through('\n');
    else if (XLcheck(first == low_byte_first, XLerror::UnsupportedBinding))
        read_header_line();
}

void refuse(int tag)
{
    XLStreamFrame &frame = XLtopFrame();
    if (frame.state != XLS_STREAM_DEF)
        return XLreportError(XLisOperatorTag(tag) ? XLerror::IllegalOperatorSequence
                                                  : XLerror::IllegalTag);
    // The length of the last ReadStream was probably wrong.
    XLcurrentOperator = static_cast<int>(XLop::ReadStream);
    --frame.XLoperatorPosition;
    XLreportError(XLerror::MissingDataOrExtraData);
}

void change_state(XLop tag)
{
    XLStreamFrame &frame = XLtopFrame();
    auto begin_definition = [&](XLParserState state) {
        frame.savedState = std::exchange(frame.state, state);
    };
    switch (tag) {
        using enum XLop;
    case BeginSession:
    case EndPage:
        frame.state = XLS_SESSION;
        return;
    case EndSession:
        frame.state = XLS_OUTSIDE_SESSION;
        return;
    case BeginPage:
        frame.state = XLS_PAGE;
        return;
    case BeginStream:
        return begin_definition(XLS_STREAM_DEF);
    case BeginFontHeader:
        return begin_definition(XLS_FONT_HEADER);
    case BeginChar:
        return begin_definition(XLS_CHAR_DEF);
    case BeginImage:
        return begin_definition(XLS_IMAGE);
    case BeginRastPattern:
        return begin_definition(XLS_RAST_PATTERN);
    case EndStream:
    case EndFontHeader:
    case EndChar:
    case EndImage:
    case EndRastPattern:
        frame.state = frame.savedState;
        return;
    default:
        return;
    }
}

void execute(int tag)
{
    XLcurrentOperator = tag;
    ++XLtopFrame().XLoperatorPosition;
    if (XLisWhiteSpace(tag))
        return;
    const XLoperator *entry = XLfindOperator(tag);
    if (!entry || !entry->isAcceptedIn(XLtopFrame().state) ||
        (entry->tag == XLop::PassThrough && !XLclassAtLeast(3, 0)))
        return refuse(tag);

    if (entry->tag != XLop::PassThrough)
        XLendPassage();
    for (const XLAttribute &attribute : XLattributes())
        XLcheck(entry->attributes.has(attribute.id), XLerror::IllegalAttribute);
    if (!XLfailed())
        entry->handler();
    if (!XLfailed())
        change_state(entry->tag);
    XLdropAttributes();
}

void trace_tag(int tag)
{
    constexpr int high_byte_first = '(', unknown = 0xba;
    constexpr int others[] = {escape,      high_byte_first, low_byte_first, unknown,
                              XL_SHORT_ID, XL_LONG_ID,      XL_LONG_LENGTH, XL_SHORT_LENGTH};
    if (XLisOperatorTag(tag) || std::ranges::count(others, tag) != 0)
        BIOSprintf("PCLXL() tag: %s\n", XLtagName(tag));
}

// After `ended_by_data_or_error`, XLend.error is XLerror::NoProblem if the data simply ended.
enum loop_end { ended_by_escape, ended_by_cancel, ended_by_data_or_error };

loop_end run()
{
    while (!XLfailed()) {
        int tag = XLreadByte();
        if (hostYieldAndCheckCancel())
            return ended_by_cancel;
        if (tag < 0)
            break;
        if (DBGmask(DBGPCLXL) & XL_TRACE_PARSER)
            trace_tag(tag);

        XLParserState state = XLtopFrame().state;
        if (state == XLS_HEADER)
            read_header(tag);
        else if (XLisDataTypeTag(tag))
            XLReadAttributeValue(tag);
        else if (tag == escape && state == XLS_OUTSIDE_SESSION)
            return ended_by_escape;
        else
            execute(tag);
    }
    return host().InfGetCancelFlag() ? ended_by_cancel : ended_by_data_or_error;
}

// The unfinished page isn't printed. If it was a back side, its sheet is ejected with the front.
void abandon_work()
{
    XLdropAttributes();
    XLendPassage();
    XLendFontDownload();
    XLendPageCleanup();
    DLabortpage();
    XLcompleteSheet();
}

// Says nothing when the data ended after a complete job. The message is for the user of
// scripts/render, and for the printer's log: a job may want no report.
void tell_host_of_early_end()
{
    XLParserState state = XLtopFrame().state;
    bool is_complete = state == XLS_HEADER || state == XLS_OUTSIDE_SESSION;
    if (XLend.error == XLerror::NoProblem && is_complete)
        return;
    char text[80];
    std::snprintf(text, sizeof text, "PCLXL: the job ended early: %s\n",
                  XLend.error == XLerror::NoProblem ? "no more data" : XLerrorName(XLend.error));
    host().JuxioWriteData(text, static_cast<std::int32_t>(std::strlen(text)));
}

int end_job(loop_end end)
{
    if (end == ended_by_escape) {
        pclUngetChar();
        return NODE_EOJ_NORMAL;
    }
    if (end == ended_by_data_or_error)
        tell_host_of_early_end();
    abandon_work();
    int event = XLflushToUEL();
    if (end == ended_by_cancel) {
        DBGprint(DBGPCLXL, XL_TRACE_PARSER, "InfhandleNodeMessage(): handling %d\n", event);
        host().InfClearCancelFlag();
        return event;
    }
    if (XLend.error == XLerror::NoProblem)
        return event;
    int input_event = XLend.inputEvent;
    XLprintErrorReport();
    return input_event ? input_event : NODE_EOJ_NORMAL;
}

}  // namespace

int PCLXL(STnode *node)
{
    if (host().InfGetCancelFlag())
        host().InfClearCancelFlag();
    XLend = {};
    XLcurrentOperator = XL_NO_OPERATOR;
    XLsession = {};
    XLresetReader();
    XLresetReports(node);

    loop_end end = run();
    int event = end_job(end);
    DBGprint(DBGPCLXL, XL_TRACE_PARSER, "PCLXL(): handling %d\n", event);

    XLdropAttributes();
    XLleaveStreams();
    XLStreamFreeAll();
    XLcloseSession();
    XLclosePCL();
    DBGprint(DBGPCLXL, XL_TRACE_PARSER,
             end == ended_by_cancel ? "PCLXL: EXIT PCLXL(), job cancel.\n"
                                    : "PCLXL: EXIT PCLXL()\n");
    return event;
}
