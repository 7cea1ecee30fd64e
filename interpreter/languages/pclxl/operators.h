// operators.h: PCL XL's operators: their tags, where they may stand, and which attributes they
// take.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <initializer_list>

#include "interpreter/languages/pclxl/attribute_ids.h"
#include "interpreter/languages/pclxl/reader.h"

// clang-format off
enum class XLop : std::uint8_t {
    BeginSession = 0x41, EndSession, BeginPage, EndPage,
    VendorUnique = 0x46, Comment, OpenDataSource, CloseDataSource,
    BeginFontHeader = 0x4f, ReadFontHeader, EndFontHeader, BeginChar, ReadChar, EndChar, RemoveFont,
    SetCharAttributes, SetDefaultGS, SetColorTreatment,
    BeginStream = 0x5b, ReadStream, EndStream, ExecStream, RemoveStream, PopGS, PushGS,
    SetClipReplace, SetBrushSource, SetCharAngle, SetCharScale, SetCharShear, SetClipIntersect,
    SetClipRectangle, SetClipToPage, SetColorSpace, SetCursor, SetCursorRel, SetHalftoneMethod,
    SetFillMode, SetFont, SetLineDash, SetLineCap, SetLineJoin, SetMiterLimit, SetPageDefaultCTM,
    SetPageOrigin, SetPageRotation, SetPageScale, SetPaintTxMode, SetPenSource, SetPenWidth, SetROP,
    SetSourceTxMode, SetCharBoldValue, SetNeutralAxis, SetClipMode, SetPathToClip, SetCharSubMode,
    CloseSubPath = 0x84, NewPath, PaintPath,
    ArcPath = 0x91, SetColorTrapping, BezierPath, SetAdaptiveHalftoning, BezierRelPath, Chord,
    ChordPath, Ellipse, EllipsePath,
    LinePath = 0x9b,
    LineRelPath = 0x9d, Pie, PiePath, Rectangle, RectanglePath, RoundRectangle, RoundRectanglePath,
    Text = 0xa8, TextPath,
    BeginImage = 0xb0, ReadImage, EndImage, BeginRastPattern, ReadRastPattern, EndRastPattern,
    BeginScan,
    EndScan = 0xb8, ScanLineRel,
    PassThrough = 0xbf,
};
// clang-format on

class XLattributeSet {
public:
    constexpr XLattributeSet(std::initializer_list<XLattr> ids = {})
    {
        for (XLattr id : ids)
            words[static_cast<int>(id) / 64] |= std::uint64_t{1} << static_cast<int>(id) % 64;
    }

    static constexpr XLattributeSet all()
    {
        XLattributeSet set;
        set.words.fill(~std::uint64_t{});
        return set;
    }

    constexpr bool has(XLattr id) const
    {
        return words[static_cast<int>(id) / 64] >> static_cast<int>(id) % 64 & 1;
    }

private:
    std::array<std::uint64_t, 4> words{};
};

struct XLoperator {
    XLop tag;
    const char *name;
    unsigned states;  // a bit for each parser state that accepts it
    void (*handler)();
    XLattributeSet attributes;

    bool isAcceptedIn(XLParserState state) const { return states >> state & 1; }
};

const XLoperator *XLfindOperator(int tag);  // null for any other byte
bool XLisWhiteSpace(int tag);
bool XLisOperatorTag(int tag);   // true for white space, too
const char *XLtagName(int tag);  // "UnspecifiedTag" for an unknown one

// The tag that was read last in an operator's place, or XL_NO_OPERATOR.
constexpr int XL_NO_OPERATOR = 256;
extern int XLcurrentOperator;

inline bool XLoperatorIs(std::same_as<XLop> auto... tags)
{
    return ((XLcurrentOperator == static_cast<int>(tags)) || ...);
}
