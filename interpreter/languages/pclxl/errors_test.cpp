/*
 * Runs whole jobs through the interpreter and compares what comes back: the replies, the messages,
 * the printed pages and the exit code. The tables of faults pair a piece of a job with the report
 * it must cause. A callable puts the piece into its setting, and expect_reports() runs the result
 * with a PJL command behind it. The later tests build their jobs directly, to check positions, the
 * ways of reporting, input that breaks off, and warnings.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "interpreter/languages/pclxl/job_fixture.h"
#include "interpreter/languages/pclxl/paths.h"
#include "interpreter/languages/pclxl/row_decoder.h"

namespace {

using namespace xl;
using testing::EndsWith;
using testing::HasSubstr;

string repeated(const string &piece, int count)
{
    string result;
    while (count-- > 0)
        result += piece;
    return result;
}

// Stops after the operator's line, while the real report goes on with the position. Callers
// therefore look for this text as a substring.
string report(const string &subsystem, const string &error, const string &name)
{
    return "PCL XL error\n        Subsystem:  " + subsystem + "\n        Error:      " + error +
           "\n        Operator:   " + name + "\n";
}

// Streams 1 to `depth`, of which each runs the next.
string nested_streams(int depth)
{
    string result;
    // With a depth of 2, stream 1 runs stream 2, which holds a lone space and so ends the chain.
    // The job starts stream 1, and at the deepest point `depth` streams are open at once.
    for (int i = 1; i <= depth; ++i)
        result += stream(std::to_string(i), i < depth ? run_stream(std::to_string(i + 1)) : " ");
    return result + run_stream("1");
}

// A pattern of one pixel, 8 bits deep. Its row takes four bytes: the single byte of an indexed
// pixel or the three of an RGB one, padded to a multiple of four. So "abcd" is a whole row, and
// "abcde" has one byte too many.
string begin_pattern(XLcolorMapping mapping)
{
    return op(BeginRastPattern, u8(ColorMapping, mapping) + u8(ColorDepth, e8Bit) +
                                    u16(SourceWidth, 1) + u16(SourceHeight, 1) +
                                    size(DestinationSize, 1, 1) + s16(PatternDefineID, 1) +
                                    u8(PatternPersistence, eTempPattern));
}

// Sends one row, counted from 0. As the pattern is one row high, a `first` of 1 lies outside it.
string pattern_rows(int first, const string &rows)
{
    return op(ReadRastPattern,
              u16(StartLine, first) + u16(BlockHeight, 1) + u8(CompressMode, eNoCompression)) +
           embedded(rows);
}

// Two bytes for each point.
string points(XLop tag, int count, const string &contents)
{
    // The move sets the cursor, without which a path operator reports CurrentCursorUndefined.
    return move(0, 0) + op(tag, u8(NumberOfPoints, count) + u8(PointType, XL_SBYTE_POINTS)) +
           embedded(contents);
}

// The contents are what make_job turns into a job; the other three are the values its report must
// show.
struct fault {
    string contents, subsystem, error;
    string name;  // of the operator, or its number
};

// Faults in the stream header are reported with this number, since no operator has been read by
// then.
const string no_operator = "0x100";  // XL_NO_OPERATOR

// Each report is followed by the answer to a PJL command, which shows that the next job is intact.
void expect_reports(const std::vector<fault> &faults, auto make_job)
{
    for (const fault &fault : faults) {
        interpreter_run run = interpreter_run_job(make_job(fault.contents) + "@PJL ECHO next\n");
        EXPECT_THAT(run.replies, HasSubstr(report(fault.subsystem, fault.error, fault.name)));
        // The answer must be the last reply, which also rules out a further report after it.
        EXPECT_THAT(run.replies, EndsWith("@PJL ECHO next\r\n\f")) << fault.error;
        // A faulty job is no failure of the interpreter itself.
        EXPECT_EQ(run.exit_code, 0) << run.console;
    }
}

TEST(XLerrors, in_the_header)
{
    // These rows bring their own header, so they go through wrapped() and not job(). The first
    // byte counts as the binding, which is why a space before a good header gives
    // UnsupportedBinding. The row with BeginPage lacks the session that must come first.
    expect_reports({{"( HP-PCL XL;2;0;\n", "KERNEL", "UnsupportedBinding", no_operator},
                    {" " + header, "KERNEL", "UnsupportedBinding", no_operator},
                    {") HP-PCL XL;3;1;\n", "KERNEL", "UnsupportedProtocol", no_operator},
                    {") HP-PCL XL,2;0;\n", "KERNEL", "IllegalStreamHeader", no_operator},
                    {") HP-PCL XM;2;0;\n", "KERNEL", "UnsupportedClassName", no_operator},
                    {header + op(BeginPage), "KERNEL", "IllegalOperatorSequence", "BeginPage"},
                    {header + op(BeginSession, u8(Measure, eInch) + size(UnitsPerMeasure, 0, 600)),
                     "KERNEL", "IllegalAttributeValue", "BeginSession"},
                    {") HP-PCL XL;2;1;\n\r" + session(page(pcl("x"))), "KERNEL",
                     "IllegalOperatorSequence", "PassThrough"}},
                   [](const string &contents) { return wrapped(contents); });
}

TEST(XLerrors, in_tags_and_attributes)
{
    // The contents stand in a page, where the colour space is RGB by default, so GrayLevel is a
    // mismatch. Several values miss by little: 21 dashes where XL_MAX_DASHES is 20, an angle of
    // 361, one spacing for two characters, and four palette bytes where an RGB entry takes three.
    // Seventeen attributes overflow before their operator is read, so the report names the last
    // one that was, BeginPage.
    expect_reports(
        {
            {"\xb7", "KERNEL", "IllegalTag", "0xb7"},
            {"\xc4", "KERNEL", "IllegalTag", "0xc4"},
            {"\x1b\x1b", "KERNEL", "IllegalTag", "0x1b"},
            {bytes({XL_UBYTE, 1, 2}), "KERNEL", "IllegalAttribute", no_operator},
            {repeated(u8(ROP3, 0), 17), "KERNEL", "InternalOverflow", "BeginPage"},
            {op(NewPath, u8(ROP3, 0)), "KERNEL", "IllegalAttribute", "NewPath"},
            {op(SetROP), "KERNEL", "MissingAttribute", "SetROP"},
            {op(SetROP, u16(ROP3, 0)), "KERNEL", "IllegalAttributeDataType", "SetROP"},
            {op(SetLineCap, u8(LineCapStyle, 4)), "KERNEL", "IllegalAttributeValue", "SetLineCap"},
            {op(SetPenSource, text(RGBColor, "a")), "KERNEL", "IllegalArraySize", "SetPenSource"},
            {op(SetPenSource, u8(GrayLevel, 0)), "STATE", "ColorSpaceMismatch", "SetPenSource"},
            {op(SetColorSpace,
                u8(ColorSpace, eRGB) + u8(PaletteDepth, e8Bit) + text(PaletteData, "abcd")),
             "KERNEL", "IllegalArraySize", "SetColorSpace"},
            {op(SetLineDash, list(LineDashStyle, {0, 0})), "KERNEL", "IllegalAttributeValue",
             "SetLineDash"},
            {op(SetLineDash, list(LineDashStyle, std::vector(21, 1))), "KERNEL", "IllegalArraySize",
             "SetLineDash"},
            {op(SetPageScale, reals(PageScale, 1, 1) + u8(Measure, eInch)), "KERNEL",
             "IllegalAttributeCombination", "SetPageScale"},
            {op(SetCharAngle, s16(CharAngle, 361)), "KERNEL", "IllegalAttributeValue",
             "SetCharAngle"},
            {op(Text, text(TextData, "ab") + list(XSpacingData, {1})), "KERNEL", "IllegalArraySize",
             "Text"},
        },
        [](const string &contents) { return job(page(contents)); });
}

TEST(XLerrors, in_the_order_of_operators_and_in_data)
{
    // A 2 by 2 matrix needs 8 bytes, two rows padded to four each. The text embedded below has
    // another length, so it is refused.
    string dither = u8(DitherMatrixDataType, 0) + u8(DitherMatrixDepth, e8Bit);
    // page() has already opened the data source, so a second OpenDataSource fails, and the row
    // that wants it closed must close it first. Two points of two bytes need 4 bytes: 5 are
    // ExtraData and 3 are MissingData. Eight bytes do fit four Bezier points, but a curve takes
    // three points and four is no multiple of that. The 34 PushGS go past the 33 states that may
    // be saved. An indexed pattern without a palette is accepted as a download and fails when the
    // brush selects it.
    expect_reports(
        {
            {op(EndImage), "KERNEL", "IllegalOperatorSequence", "EndImage"},
            {line(1, 1), "GE", "CurrentCursorUndefined", "LinePath"},
            {repeated(op(PushGS), 34), "GSMGR", "MaxGSLevelsExceeded", "PushGS"},
            {op(SetClipReplace, u8(ClipRegion, eExterior)), "VECTOR", "ClipModeMismatch",
             "SetClipReplace"},
            // IllegalPageRotation: scan lines need a multiple of 90 degrees.
            {op(SetPageRotation, s16(PageAngle, 45)) + op(BeginScan), "KERNEL",
             "InternalError 0x16", "BeginScan"},
            {points(LinePath, 2, "abcde"), "VECTOR", "ExtraData", "LinePath"},
            {points(LinePath, 2, "abc"), "VECTOR", "MissingData", "LinePath"},
            {points(BezierPath, 4, "abcdefgh"), "KERNEL", "IllegalDataLength", "BezierPath"},
            {op(CloseDataSource) + points(LinePath, 1, "ab"), "VECTOR", "DataSourceNotOpen",
             "LinePath"},
            {op(OpenDataSource), "STATE", "DataSourceNotClosed", "OpenDataSource"},
            // The runs of a scan line can't be signed 16-bit numbers.
            {op(ScanLineRel) + embedded(bytes({XL_SINT16_POINTS}) + words({0, 0, 1}) +
                                        bytes({XL_SINT16_POINTS}) + "abcd"),
             "SCANLINE", "IllegalDataValue", "ScanLineRel"},
            // Refused data are skipped, even if they look like the next job.
            {op(SetHalftoneMethod, dither + size(DitherMatrixSize, 2, 2)) +
                 embedded(uel + "@PJL ECHO"),
             "KERNEL", "IllegalDataLength", "SetHalftoneMethod"},
            {op(SetBrushSource, s16(PatternSelectID, 1)), "PATMGR", "RasterPatternUndefined",
             "SetBrushSource"},
            {begin_pattern(eDirectPixel) + pattern_rows(1, uel + "@PJL ECHO"), "KERNEL",
             "IllegalAttributeValue", "ReadRastPattern"},
            {begin_pattern(eDirectPixel) + pattern_rows(0, "abcde"), "KERNEL", "ExtraData",
             "ReadRastPattern"},
            {begin_pattern(eIndexedPixel) + pattern_rows(0, "abcd") + op(EndRastPattern) +
                 op(SetBrushSource, s16(PatternSelectID, 1)),
             "KERNEL", "ImagePaletteMismatch", "SetBrushSource"},
        },
        [](const string &contents) { return job(page(contents)); });
}

TEST(XLerrors, in_streams)
{
    // Left open on purpose, for the rows that nest a stream or break one off.
    string begin = op(BeginStream, text(StreamName, "a"));
    // Stream "a" gives StreamCallingItself when it runs itself, but StreamCurrentlyRunning when
    // "b", which it runs, calls it again. In the last row BeginPage comes where the stream's data
    // should, and the report names ReadStream, the operator that was due.
    expect_reports(
        {
            {run_stream("a"), "USERSTREAM", "StreamUndefined", "ExecStream"},
            {stream("a", run_stream("a")) + run_stream("a"), "USERSTREAM", "StreamCallingItself",
             "ExecStream"},
            {stream("a", run_stream("b")) + stream("b", run_stream("a")) + run_stream("a"),
             "USERSTREAM", "StreamCurrentlyRunning", "ExecStream"},
            {nested_streams(32), "USERSTREAM", "StreamStackFull", "ExecStream"},
            {stream("a", begin) + run_stream("a"), "KERNEL", "IllegalOperatorSequence",
             "BeginStream"},
            {stream("a", op(EndSession)) + run_stream("a"), "KERNEL", "InternalStreamError",
             "EndSession"},
            {begin + op(ReadStream, u32(StreamDataLength, 3)) + embedded("ab"), "KERNEL",
             "MissingData", "ReadStream"},
            {begin + op(BeginPage), "KERNEL", "MissingDataOrExtraData", "ReadStream"},
        },
        [](const string &contents) { return job(contents); });
    // Tests the limit from its other side: 31 nested streams run without a reply, and the 32 above
    // are one too many.
    EXPECT_EQ(interpreter_run_job(job(nested_streams(31))).replies, "");
}

TEST(XLerrors, tell_the_position_in_the_job_and_in_the_stream)
{
    // The two counts of a position are joined by a semicolon. The second starts afresh in the
    // stream, where NewPath is 1 and SetROP is 2.
    interpreter_run run =
        interpreter_run_job(job(stream("a", op(NewPath) + op(SetROP)) + page(run_stream("a"))));
    // ExecStream is the job's seventh operator, and SetROP the second one of the stream.
    EXPECT_THAT(run.replies, EndsWith("        Position:   7;2\n"));
}

TEST(XLerrors, drop_the_page_and_are_reported_as_the_session_asks)
{
    struct {
        XLerrorReport mode;
        bool replies;
        std::size_t pages;  // the one before the error, and the report
    } cases[] = {{eNoReport, false, 1},
                 {eBackChannel, true, 1},
                 {eErrorPage, false, 2},
                 {eBackChannelAndPageForErrors, true, 2}};
    for (auto [mode, replies, pages] : cases) {
        string drawing = rectangle(3000, 3000, 4000, 4000);
        // The second page has the same drawing and then the fault, so it is dropped. The third is
        // not reached, as the job has ended; neither adds to the count.
        interpreter_run run =
            interpreter_run_job(job(page(drawing) + page(drawing + op(SetROP)) + page(""), mode));
        EXPECT_EQ(!run.replies.empty(), replies) << mode;
        // The message is written whatever the mode, even for eNoReport.
        EXPECT_THAT(run.messages, HasSubstr("MissingAttribute")) << mode;
        // Ends the test on a wrong count, because back() below needs a page.
        ASSERT_EQ(run.pages.size(), pages) << mode;
        // The point lies inside the rectangle. A single page is the good one and has ink there; of
        // two, the last is the report, which is blank at that place.
        EXPECT_EQ(has_ink(run.pages.back(), 3500, 3500), pages == 1);
    }
}

TEST(XLerrors, the_end_of_the_data_drops_the_open_page)
{
    string whole = job(page("") + page(rectangle(300, 300, 400, 400)));
    // Before EndPage, before the operator Rectangle, and in its box.
    for (std::size_t cut : {2, 3, 8}) {
        // The cut is counted from the end, after the closing `uel` is taken off, so the data
        // simply stop. A cut of 2 takes EndPage and the byte after it, 3 takes Rectangle too, and
        // 8 reaches into its coordinates.
        interpreter_run run = interpreter_run_job(whole.substr(0, whole.size() - uel.size() - cut));
        EXPECT_EQ(run.pages.size(), 1u);
        // A job that breaks off sends no report back, but leaves a message.
        EXPECT_EQ(run.replies, "");
        EXPECT_NE(run.messages, "");
    }
}

TEST(XLwarnings, are_listed_at_the_end_of_the_session)
{
    constexpr int no_such_size = 4, no_such_source = 8;
    // The page gives two warnings, and removing a stream that was never defined gives 30 more. The
    // first 25 of these 32 stay: 2 and 23.
    string contents = page("", u8(MediaSize, no_such_size) + u8(MediaSource, no_such_source)) +
                      repeated(op(RemoveStream, text(StreamName, "a")), 30);
    // 25 are kept.
    EXPECT_EQ(interpreter_run_job(job(contents)).replies,
              "PCL XL error\n        Warning:    IllegalMediaSize\n"
              "        Warning:    IllegalMediaSource\n" +
                  repeated("        Warning:    UndefinedStreamNotRemoved\n", 23));
    // The page itself, and one that lists the warnings.
    EXPECT_EQ(interpreter_run_job(job(contents, eErrorPage)).pages.size(), 2u);
    EXPECT_EQ(interpreter_run_job(job(contents, eBackChannelForErrors)).replies, "");
    // An error's report leaves out the warnings collected before it.
    EXPECT_THAT(interpreter_run_job(job(contents + op(SetROP))).replies,
                testing::Not(HasSubstr("Warning")));
}

}  // namespace
