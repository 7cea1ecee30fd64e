/*
 * Holds the table that ties each operator's tag to its name, the parser states that accept it, its
 * handler and the attributes it may have. A second table, built from the first at compile time, is
 * indexed by tag, so that finding an operator takes one step. The functions at the end answer
 * questions about a single tag from these tables. Nothing here runs a handler or changes the
 * parser's state.
 */
#include "interpreter/languages/pclxl/operators.h"

#include "interpreter/languages/pclxl/font_download.h"
#include "interpreter/languages/pclxl/images.h"
#include "interpreter/languages/pclxl/page.h"
#include "interpreter/languages/pclxl/passage.h"
#include "interpreter/languages/pclxl/paths.h"
#include "interpreter/languages/pclxl/patterns.h"
#include "interpreter/languages/pclxl/session.h"
#include "interpreter/languages/pclxl/state_operators.h"
#include "interpreter/languages/pclxl/streams.h"
#include "interpreter/languages/pclxl/text.h"

// Some handlers serve two operators, as doLinePath does for LinePath and LineRelPath. The
// difference between the two can be told from this variable, through XLoperatorIs(), since
// handlers take no arguments.
int XLcurrentOperator = XL_NO_OPERATOR;

namespace {

using enum XLattr;

// Each constant is one bit, at the position that the state's number gives, which is how
// XLoperator::isAcceptedIn() reads it. They are joined with | for an operator that is accepted in
// several states: session | page has two bits set, and shifting it right by either state's number
// leaves a 1 at the bottom.
constexpr unsigned outside = 1 << XLS_OUTSIDE_SESSION;
constexpr unsigned session = 1 << XLS_SESSION;
constexpr unsigned page = 1 << XLS_PAGE;
constexpr unsigned stream = 1 << XLS_STREAM_DEF;
constexpr unsigned font = 1 << XLS_FONT_HEADER;
constexpr unsigned chars = 1 << XLS_CHAR_DEF;
constexpr unsigned image = 1 << XLS_IMAGE;
constexpr unsigned pattern = 1 << XLS_RAST_PATTERN;

// The sets from here on are named because more than one operator takes them. A change to one
// changes all the operators that use it.
constexpr XLattributeSet object_types{AllObjectTypes, TextObjects, VectorObjects, RasterObjects};
// Shared by the absolute and the relative form of the operator, as is the set for curves.
constexpr XLattributeSet line{EndPoint, NumberOfPoints, PointType};
constexpr XLattributeSet curve{ControlPoint1, ControlPoint2, EndPoint, NumberOfPoints, PointType};
// For chords and pies. ArcPath lists its attributes itself, as it takes ArcDirection too.
constexpr XLattributeSet sector{BoundingBox, StartPoint, EndPoint};
constexpr XLattributeSet text{TextData, XSpacingData, YSpacingData};
// Describes a block of rows, for images and raster patterns alike.
constexpr XLattributeSet rows{StartLine, BlockHeight, CompressMode, PadBytesMultiple,
                              BlockByteLength};

// Gives EndStream and VendorUnique a handler, so that no entry of the table has a null one.
void do_nothing() {}

// Writes the first two fields of an entry, so that the name can't differ from the tag: OP(Text)
// gives XLop::Text, "Text". VendorUnique is written out below because its name is another one. The
// fields that follow are the states, the handler and the attributes. An entry that ends after its
// handler has an empty set of attributes, while XLattributeSet::all() accepts every one.
#define OP(name) XLop::name, #name

// clang-format off
constexpr XLoperator operators[] = {
    {OP(BeginSession), outside, doBeginSession, {Measure, UnitsPerMeasure, ErrorReport}},
    {OP(EndSession), session, doEndSession, XLattributeSet::all()},
    {OP(BeginPage), session, doBeginPage,
     {MediaDestination, MediaSize, MediaSource, MediaType, Orientation, CustomMediaSize,
      CustomMediaSizeUnits, SimplexPageMode, DuplexPageMode, DuplexPageSide}},
    {OP(EndPage), page, doEndPage, {PageCopies}},
    {XLop::VendorUnique, "UnspecifiedTag", session | page, do_nothing, XLattributeSet::all()},
    {OP(Comment), session | page, doComment, {Commentdata}},
    {OP(OpenDataSource), session | page, doOpenDataSource, {SourceType, DataOrg}},
    {OP(CloseDataSource), session | page, doCloseDataSource},
    {OP(SetPageDefaultCTM), page, doSetPageDefaultCTM},
    {OP(SetPageOrigin), page, doSetPageOrigin, {PageOrigin}},
    {OP(SetPageRotation), page, doSetPageRotation, {PageAngle}},
    {OP(SetPageScale), page, doSetPageScale, {PageScale, Measure, UnitsPerMeasure}},
    {OP(PassThrough), page, PCLPassThrough},

    {OP(BeginStream), session | page, doBeginStream, {StreamName}},
    {OP(ReadStream), stream, doReadStream, {StreamDataLength}},
    {OP(EndStream), stream, do_nothing},
    {OP(ExecStream), session | page, doExecStream, {StreamName}},
    {OP(RemoveStream), session | page, doRemoveStream, {StreamName}},

    {OP(PushGS), page, doPushGS},
    {OP(PopGS), page, doPopGS},
    {OP(SetDefaultGS), page, doSetDefaultGS},
    {OP(SetColorSpace), page, doSetColorSpace,
     {ColorSpace, PaletteDepth, PaletteData, ColorimetricColorSpace}},
    {OP(SetBrushSource), page, doSetBrushSource,
     {NullBrush, GrayLevel, RGBColor, PrimaryArray, PrimaryDepth, PatternSelectID, PatternOrigin,
      NewDestinationSize}},
    {OP(SetPenSource), page, doSetPenSource,
     {NullPen, GrayLevel, RGBColor, PrimaryArray, PrimaryDepth, PatternSelectID, PatternOrigin,
      NewDestinationSize}},
    {OP(SetHalftoneMethod), page, doSetHalftoneMethod,
     {TextObjects, VectorObjects, RasterObjects, DeviceMatrix, DitherOrigin, DitherMatrixDataType,
      DitherMatrixSize, DitherMatrixDepth}},
    {OP(SetAdaptiveHalftoning), page, doSetAdaptiveHalftoning, object_types},
    {OP(SetNeutralAxis), page, doSetNeutralAxis, object_types},
    {OP(SetColorTreatment), page, doSetColorTreatment,
     {AllObjectTypes, TextObjects, VectorObjects, RasterObjects, ColorTreatment}},
    {OP(SetColorTrapping), page, doSetColorTrapping, {AllObjectTypes}},
    {OP(SetROP), page, doSetROP, {ROP3}},
    {OP(SetSourceTxMode), page, doSetSourceTxMode, {TxMode}},
    {OP(SetPaintTxMode), page, doSetPaintTxMode, {TxMode}},
    {OP(SetFillMode), page, doSetFillMode, {FillMode}},
    {OP(SetClipMode), page, doSetClipMode, {ClipMode}},
    {OP(SetPenWidth), page, doSetPenWidth, {PenWidth}},
    {OP(SetLineCap), page, doSetLineCap, {LineCapStyle}},
    {OP(SetLineJoin), page, doSetLineJoin, {LineJoinStyle}},
    {OP(SetMiterLimit), page, doSetMiterLimit, {MiterLength}},
    {OP(SetLineDash), page, doSetLineDash, {LineDashStyle, DashOffset, SolidLine}},

    {OP(NewPath), page, doNewPath},
    {OP(CloseSubPath), page, doCloseSubPath},
    {OP(PaintPath), page, doPaintPath},
    {OP(SetCursor), page, doSetCursor, {Point}},
    {OP(SetCursorRel), page, doSetCursorRel, {Point}},
    {OP(LinePath), page, doLinePath, line},
    {OP(LineRelPath), page, doLinePath, line},
    {OP(BezierPath), page, doBezierPath, curve},
    {OP(BezierRelPath), page, doBezierPath, curve},
    {OP(ArcPath), page, doArcPath, {BoundingBox, StartPoint, EndPoint, ArcDirection}},
    {OP(Chord), page, doChord, sector},
    {OP(ChordPath), page, doChord, sector},
    {OP(Pie), page, doPie, sector},
    {OP(PiePath), page, doPie, sector},
    {OP(Ellipse), page, doEllipse, {BoundingBox}},
    {OP(EllipsePath), page, doEllipse, {BoundingBox}},
    {OP(Rectangle), page, doRectangle, {BoundingBox}},
    {OP(RectanglePath), page, doRectangle, {BoundingBox}},
    {OP(RoundRectangle), page, doRoundRectangle, {BoundingBox, EllipseDimension}},
    {OP(RoundRectanglePath), page, doRoundRectangle, {BoundingBox, EllipseDimension}},
    {OP(SetClipReplace), page, doSetClipReplace, {ClipRegion}},
    {OP(SetClipIntersect), page, doSetClipIntersect, {ClipRegion}},
    {OP(SetClipRectangle), page, doSetClipRectangle, {ClipRegion, BoundingBox}},
    {OP(SetClipToPage), page, doSetClipToPage},
    {OP(SetPathToClip), page, doSetPathToClip},
    {OP(BeginScan), page, doBeginScan},
    {OP(ScanLineRel), page, doScanLineRel, {NumberOfScanLines}},
    {OP(EndScan), page, doNewPath},  // scan lines leave no path

    {OP(SetFont), page, doSetFont, {FontName, CharSize, SymbolSet, PCLSelectFont}},
    {OP(SetCharAngle), page, doSetCharAngle, {CharAngle}},
    {OP(SetCharScale), page, doSetCharScale, {CharScale}},
    {OP(SetCharShear), page, doSetCharShear, {CharShear}},
    {OP(SetCharBoldValue), page, doSetCharBoldValue, {CharBoldValue}},
    {OP(SetCharSubMode), page, doSetCharSubMode, {CharSubModeArray}},
    {OP(SetCharAttributes), page, doSetCharAttributes, {WritingMode}},
    {OP(Text), page, doText, text},
    {OP(TextPath), page, doTextPath, text},
    {OP(BeginFontHeader), session | page, doBeginFontHeader, {FontName, FontFormat}},
    {OP(ReadFontHeader), font, doReadFontHeader, {FontHeaderLength}},
    {OP(EndFontHeader), font, doEndFontHeader},
    {OP(BeginChar), session | page, doBeginChar, {FontName}},
    {OP(ReadChar), chars, doReadChar, {CharCode, CharDataSize}},
    {OP(EndChar), chars, XLendFontDownload},
    {OP(RemoveFont), session | page, doRemoveFont, {FontName}},

    {OP(BeginImage), page, doBeginImage,
     {ColorDepth, ColorMapping, DestinationSize, SourceHeight, SourceWidth}},
    {OP(ReadImage), image, doReadImage, rows},
    {OP(EndImage), image, doEndImage, XLattributeSet::all()},
    {OP(BeginRastPattern), page, doBeginRastPattern,
     {ColorDepth, ColorMapping, DestinationSize, SourceHeight, SourceWidth, PatternDefineID,
      PatternPersistence}},
    {OP(ReadRastPattern), pattern, doReadRastPattern, rows},
    {OP(EndRastPattern), pattern, doEndRastPattern},
};
// clang-format on

#undef OP

// Tags without an entry stay null, such as 0x45, which lies between EndPage and VendorUnique. The
// table has 257 places: 256 for the values of a byte and one for XL_NO_OPERATOR, which is null
// too, so that value can be looked up like a tag. Were two entries to have the same tag, the later
// one would replace the earlier. The order of the entries is otherwise free.
constexpr auto operators_by_tag = [] {
    std::array<const XLoperator *, XL_NO_OPERATOR + 1> table{};
    for (const XLoperator &entry : operators)
        table[static_cast<int>(entry.tag)] = &entry;
    return table;
}();

// The spelling of "unit16_array" and "unit32_array" is kept.
// clang-format off
constexpr struct {
    // Names for tags that aren't operators, such as those of data types, attribute ids and
    // lengths. XLtagName() searches them in order, so an operator with the same tag would hide an
    // entry here.
    int tag;
    const char *name;
} other_tags[] = {
    {0x1b, "<ESC>"}, {'(', "HighByteFirstStream"}, {')', "LowByteFirstStream"},
    {0xc0, "ubyte"}, {0xc1, "uint16"}, {0xc2, "uint32"},
    {0xc3, "sint16"}, {0xc4, "sint32"}, {0xc5, "real32"},
    {0xc8, "ubyte_array"}, {0xc9, "unit16_array"}, {0xca, "unit32_array"},
    {0xcb, "sint16_array"}, {0xcc, "sint32_array"}, {0xcd, "real32_array"},
    {0xd0, "ubyte_xy"}, {0xd1, "uint16_xy"}, {0xd2, "uint32_xy"},
    {0xd3, "sint16_xy"}, {0xd4, "sint32_xy"}, {0xd5, "real32_xy"},
    {0xe0, "ubyte_box"}, {0xe1, "uint16_box"}, {0xe2, "uint32_box"},
    {0xe3, "sint16_box"}, {0xe4, "sint32_box"}, {0xe5, "real32_box"},
    {XL_SHORT_ID, "attr_ubyte"}, {XL_LONG_ID, "attr_uint16"},
    {XL_LONG_LENGTH, "dataLength"}, {XL_SHORT_LENGTH, "dataLengthByte"},
};
// clang-format on

}  // namespace

const XLoperator *XLfindOperator(int tag)
{
    // The tag is an index and isn't checked, so it must lie between 0 and XL_NO_OPERATOR. A caller
    // with some other mark, such as -1 for the end of the data, must deal with that first.
    return operators_by_tag[tag];
}

bool XLisWhiteSpace(int tag)
{
    // The range runs from 9 to 13: tab, line feed, vertical tab, form feed and carriage return.
    // Zero counts as white space too.
    return tag == 0 || (tag >= '\t' && tag <= '\r') || tag == ' ';
}

bool XLisOperatorTag(int tag)
{
    // White space has no entry among the operators, so a true result doesn't mean that
    // XLfindOperator() returns a pointer.
    return XLfindOperator(tag) || XLisWhiteSpace(tag);
}

// Operators come first, then the other tags: 0x41 gives "BeginSession" and 0x1b gives "<ESC>". The
// result is never null and points to a literal, so callers may keep it and mustn't free it.
// "UnspecifiedTag" is also the name of VendorUnique, so it doesn't prove that a tag has no entry.
const char *XLtagName(int tag)
{
    if (const XLoperator *entry = XLfindOperator(tag))
        return entry->name;
    for (const auto &other : other_tags)
        if (other.tag == tag)
            return other.name;
    return "UnspecifiedTag";
}
