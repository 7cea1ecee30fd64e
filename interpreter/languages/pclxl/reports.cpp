#include "interpreter/languages/pclxl/reports.h"

#include <array>
#include <cstdio>
#include <utility>

#include "interpreter/fonts/pclxl/xl_fonts.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/operators.h"
#include "interpreter/languages/pclxl/page.h"
#include "interpreter/languages/pclxl/session.h"
#include "interpreter/languages/pclxl/trace.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/time/timer.h"

namespace {

constexpr std::uint32_t reply_timeout_ms = 60000;
constexpr std::size_t error_line_length = 79, warning_line_length = 132;
constexpr std::size_t max_warnings = 25;
constexpr std::string_view heading = "PCL XL error";

// Layout of a report page, in dots at 600 dpi.
constexpr int left_margin = 240, first_baseline = 600, line_step = 151, font_size = 100;

struct report_mode {
    bool back_channel, page, warnings;
};

// In the order of XLerrorReport.
constexpr report_mode modes[XL_HIGHEST_REPORT_MODE + 1] = {
    {},
    {.back_channel = true, .warnings = true},
    {.page = true, .warnings = true},
    {.back_channel = true, .page = true, .warnings = true},
    {.back_channel = true},
    {.page = true},
    {.back_channel = true, .page = true},
};

struct {
    STnode *node;
    report_mode mode;
    std::array<char *, max_warnings> XLWarningSlots;
    std::size_t warning_count;
} reports;

// A line under construction. A piece that doesn't fit is left out whole.
class text_line {
public:
    explicit text_line(std::size_t limit = XL_DETAIL_SIZE - 1) : limit(limit) {}

    text_line &operator<<(std::string_view piece)
    {
        if (length + piece.size() <= limit)
            length += piece.copy(characters.data() + length, piece.size());
        else
            DBGwarn(DBGPCLXL, "%sStringCat: curLen %zu + addLen %zu >= %zu\n",
                    limit == error_line_length ? "ErrorMessage" : "Warning", length, piece.size(),
                    limit + 1);
        return *this;
    }

    operator std::string_view() const { return {characters.data(), length}; }

private:
    std::array<char, XL_DETAIL_SIZE> characters;
    std::size_t length = 0, limit;
};

// Sends the text, and waits until the host has taken it, or gives up after a minute.
void XLMsgOut(std::string_view text)
{
    int left = text.size();
    DBGprint(DBGPCLXL, XL_TRACE_REPLIES, "XLMsgOut: %.*s", left, text.data());
    int taken = outputNonBlocking(reports.node, text.data(), left);
    std::uint32_t start = timerNow();
    while (taken >= 0) {
        left -= taken;
        if (left <= 0)
            return;
        taken = queryBytesConsumedNonBlocking(reports.node);
        if (taken != 0)
            continue;
        if (timerElapsed(timerNow(), start) > reply_timeout_ms) {
            DBGprint(DBGPCLXL, XL_TRACE_REPLIES, "XLMsgOut: timeout\n");
            outputNonBlocking(reports.node, nullptr, NODE_OUTPUT_FLUSH);
            return;
        }
        timerSleep(1);
    }
}

// Opens an upright page on a sheet of its own, in dots, with the line printer font. False when
// there is no brush or no font.
bool XLErrorPageSetup()
{
    constexpr std::string_view font_name = "Line Printer  8U";
    XLsession.unitsPerInch = {600, 600};
    PDIsetduplex(PDI_SIMPLEX);
    PDIorient(ePortrait);
    XLopenPage();
    PDI1setObjectType(PDI_TEXT);
    PDItransparent(false, true);  // around the characters the page stays as it is
    if (!XLenableBrush())
        return false;

    XLFontRecord font{.size = font_size};
    if (XLresolvefont(SYMSET_ROMAN8, {as_byte_span(font_name)}, font) != XLfontResult::NoProblem) {
        DBGwarn(DBGPCLXL, "XLSetFont: Failed inside XLErrorPageSetup()!\n");
        return false;
    }
    const PDImatrix &ctm = XLsession.pageDefaultCTM;
    if (DeriveBitmapFont(font, ctm, ctm) != XLfontResult::NoProblem) {
        DBGwarn(DBGPCLXL, "XLsfderive: Failed inside XLErrorPageSetup()!\n");
        return false;
    }
    return true;
}

// Writes lines to the back channel, to a page, or to both, as the report mode says.
class report {
public:
    report() : has_page(reports.mode.page && XLErrorPageSetup()) { write(heading); }

    void write(std::string_view line)
    {
        if (reports.mode.back_channel)
            XLMsgOut(text_line() << line << "\n");
        if (has_page)
            XLPrintChar(left_margin, first_baseline + line_step * lines++, line);
    }

    // False when a page was wanted and couldn't be made.
    bool finish(int copies)
    {
        XLendPageCleanup();
        PDIcopycount(copies);
        return has_page ? PDIformfeed() : !reports.mode.page;
    }

private:
    bool has_page;
    int lines = 0;
};

// What a report names as the subsystem. It follows from the error, else from the operator.
const char *XLSubsystemName(XLerror code)
{
    using enum XLerror;
    using enum XLop;
    // The first errors are about tags, attributes and memory.
    if (code <= MissingAttribute)
        return "KERNEL";
    if (code == CurrentCursorUndefined)
        return "GE";
    if (code == NoCurrentFont || code == BadFontData)
        return "TEXT";
    if (code == ColorSpaceMismatch || XLoperatorIs(OpenDataSource, CloseDataSource))
        return "STATE";
    if (code == JPEGMissingData || code == JPEGInsufficientMemory || code == JPEGInternalError)
        return "JPEG";
    if (code == RasterPatternUndefined)
        return "PATMGR";
    if (XLoperatorIs(BeginImage, ReadImage, BeginRastPattern))
        return "IMAGE";
    if (XLoperatorIs(ScanLineRel))
        return "SCANLINE";
    if (XLoperatorIs(ExecStream))
        return "USERSTREAM";
    if (XLoperatorIs(PushGS))
        return "GSMGR";
    if (XLoperatorIs(SetFont, BeginFontHeader, ReadFontHeader, EndFontHeader, BeginChar, ReadChar,
                     EndChar, Text, TextPath))
        return "TEXT";
    if (XLoperatorIs(LinePath, LineRelPath, BezierRelPath, SetClipReplace, SetClipIntersect,
                     SetClipRectangle))
        return "VECTOR";
    return "KERNEL";
}

text_line error_line(const XLoutcome &failure)
{
    text_line line(error_line_length);
    line << "        Error:      " << XLerrorName(failure.error);
    if (failure.detail[0])
        line << " - " << failure.detail;
    return line;
}

text_line operator_line()
{
    char number[16];
    std::snprintf(number, sizeof number, "%#x", XLcurrentOperator);
    return text_line() << "        Operator:   "
                       << (XLisOperatorTag(XLcurrentOperator) ? XLtagName(XLcurrentOperator)
                                                              : number);
}

// The operators since the header: of the job, and in a stream also of the stream.
text_line position_line()
{
    std::span<const XLStreamFrame> levels = XLframes();
    char position[32];
    std::snprintf(position, sizeof position, XLisInStream() ? "%u;%u" : "%u",
                  levels.front().XLoperatorPosition, levels.back().XLoperatorPosition);
    return text_line() << "        Position:   " << position;
}

void write_warning(report &out, std::string_view text)
{
    constexpr std::string_view label = "        Warning:    ", indent = "                    ";
    constexpr std::size_t room = warning_line_length - label.size();
    out.write(text_line() << label << text.substr(0, room));
    if (text.size() > room)
        out.write(text_line() << indent << text.substr(room, room));
}

}  // namespace

void XLresetReports(STnode *node)
{
    reports = {.node = node};
}

void XLsetReportMode(int errorReport)
{
    reports.mode = modes[errorReport];
}

void XLcollectWarning(XLerror code, std::string_view detail)
{
    if (!reports.mode.warnings || reports.warning_count == max_warnings)
        return;
    // "Courier substituted for " needs no joint.
    bool is_substitution =
        code >= XLerror::CourierSubstituted && code <= XLerror::WingdingsSubstituted;
    std::string_view name = XLerrorName(code);
    std::string_view joint = detail.empty() || is_substitution ? "" : " - ";
    PDIowned<char[]> text = PDInewArray<char>(name.size() + joint.size() + detail.size() + 1);
    if (!text)
        return;
    char *end = text.get();
    for (std::string_view piece : {name, joint, detail})
        end += piece.copy(end, piece.size());
    reports.XLWarningSlots[reports.warning_count++] = text.release();
}

void PrintWarningPage()
{
    if (reports.warning_count == 0)
        return;
    report out;
    for (const char *text : std::span(reports.XLWarningSlots).first(reports.warning_count))
        write_warning(out, text);
    if (!out.finish(XLsession.pageCopies))
        BIOSprintf("In PrintWarningPage(), XLErrorPageSetup failed.");
}

void XLdropWarnings()
{
    while (reports.warning_count > 0)
        PDI1free(reports.XLWarningSlots[--reports.warning_count]);
}

void XLprintErrorReport()
{
    XLoutcome failure = std::exchange(XLend, {});
    XLParserState state = XLtopFrame().state;
    if (state == XLS_HEADER || state == XLS_OUTSIDE_SESSION)
        reports.mode = {.back_channel = true, .page = true};
    if (state == XLS_HEADER)
        XLcurrentOperator = XL_NO_OPERATOR;

    report out;
    out.write(text_line() << "        Subsystem:  " << XLSubsystemName(failure.error));
    out.write(error_line(failure));
    out.write(operator_line());
    out.write(position_line());
    out.finish(1);
}
