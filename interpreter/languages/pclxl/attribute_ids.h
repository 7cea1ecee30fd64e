// attribute_ids.h: the names and numbers of PCL XL's attributes, and of the values of those that
// choose among a few things.
//
// row_decoder.h has the values of CompressMode, and paths.h those of PointType.
#pragma once

#include <cstdint>

// clang-format off
#define XL_ATTRIBUTES(X)                                                                           \
    X(PaletteDepth, 2) X(ColorSpace, 3) X(NullBrush, 4) X(NullPen, 5) X(PaletteData, 6)            \
    X(PatternSelectID, 8) X(GrayLevel, 9) X(RGBColor, 11) X(PatternOrigin, 12)                     \
    X(NewDestinationSize, 13) X(PrimaryArray, 14) X(PrimaryDepth, 15)                              \
    X(ColorimetricColorSpace, 17) X(XYZChromaticities, 18) X(WhitePointReference, 19)              \
    X(CRGBMinMax, 20) X(GammaGain, 21) X(AllObjectTypes, 29) X(TextObjects, 30)                    \
    X(VectorObjects, 31) X(RasterObjects, 32) X(DeviceMatrix, 33) X(DitherMatrixDataType, 34)      \
    X(DitherOrigin, 35) X(MediaDestination, 36) X(MediaSize, 37) X(MediaSource, 38)                \
    X(MediaType, 39) X(Orientation, 40) X(PageAngle, 41) X(PageOrigin, 42) X(PageScale, 43)        \
    X(ROP3, 44) X(TxMode, 45) X(CustomMediaSize, 47) X(CustomMediaSizeUnits, 48)                   \
    X(PageCopies, 49) X(DitherMatrixSize, 50) X(DitherMatrixDepth, 51) X(SimplexPageMode, 52)      \
    X(DuplexPageMode, 53) X(DuplexPageSide, 54) X(ArcDirection, 65) X(BoundingBox, 66)             \
    X(DashOffset, 67) X(EllipseDimension, 68) X(EndPoint, 69) X(FillMode, 70) X(LineCapStyle, 71)  \
    X(LineJoinStyle, 72) X(MiterLength, 73) X(LineDashStyle, 74) X(PenWidth, 75) X(Point, 76)      \
    X(NumberOfPoints, 77) X(SolidLine, 78) X(StartPoint, 79) X(PointType, 80)                      \
    X(ControlPoint1, 81) X(ControlPoint2, 82) X(ClipRegion, 83) X(ClipMode, 84) X(ColorDepth, 98)  \
    X(BlockHeight, 99) X(ColorMapping, 100) X(CompressMode, 101) X(DestinationBox, 102)            \
    X(DestinationSize, 103) X(PatternPersistence, 104) X(PatternDefineID, 105)                     \
    X(SourceHeight, 107) X(SourceWidth, 108) X(StartLine, 109) X(PadBytesMultiple, 110)            \
    X(BlockByteLength, 111) X(XStart, 113) X(XEnd, 114) X(NumberOfScanLines, 115)                  \
    X(ColorTreatment, 120) X(Commentdata, 129) X(DataOrg, 130) X(Measure, 134) X(SourceType, 136)  \
    X(UnitsPerMeasure, 137) X(StreamName, 139) X(StreamDataLength, 140) X(PCLSelectFont, 141)      \
    X(ErrorReport, 143) X(CharAngle, 161) X(CharCode, 162) X(CharDataSize, 163) X(CharScale, 164)  \
    X(CharShear, 165) X(CharSize, 166) X(FontHeaderLength, 167) X(FontName, 168)                   \
    X(FontFormat, 169) X(SymbolSet, 170) X(TextData, 171) X(CharSubModeArray, 172)                 \
    X(WritingMode, 173) X(XSpacingData, 175) X(YSpacingData, 176) X(CharBoldValue, 177)
// clang-format on

enum class XLattr : std::uint8_t {
#define XL_ATTRIBUTE_ID(name, id) name = id,
    XL_ATTRIBUTES(XL_ATTRIBUTE_ID)
#undef XL_ATTRIBUTE_ID
};

// The depths of ColorDepth, PaletteDepth, PrimaryDepth and DitherMatrixDepth.
enum XLdepth : std::uint8_t { e1Bit, e4Bit, e8Bit };

enum XLcolorSpace : std::uint8_t { eGray = 1, eRGB };
enum XLcolorMapping : std::uint8_t { eDirectPixel, eIndexedPixel };
enum XLpatternPersistence : std::uint8_t { eTempPattern, ePagePattern, eSessionPattern };
enum XLtransparencyMode : std::uint8_t { eOpaque, eTransparent };  // of TxMode
enum XLarcDirection : std::uint8_t { eClockwise, eCounterClockwise };
enum XLclipRegion : std::uint8_t { eInterior, eExterior };
enum XLfillRule : std::uint8_t { eNonZeroWinding, eEvenOdd };  // of FillMode and ClipMode

enum XLorientation : std::uint8_t {
    ePortrait,
    eLandscape,
    eReversePortrait,
    eReverseLandscape,
    eDefaultOrientation,
};

// The sizes that have no name here are in graphics/page/paper.cpp.
enum XLmediaSize : std::uint8_t {
    eLetterPaper = 0,
    eLegalPaper = 1,
    eA4Paper = 2,
    eA5Paper = 16,
    eDefaultPaper = 96,
};

enum XLsimplexPageMode : std::uint8_t { eSimplexFrontSide };

// In portrait, the horizontal binding is on the short edge and the vertical one on the long edge.
enum XLduplexPageMode : std::uint8_t { eHorizontalBinding, eVerticalBinding };
enum XLduplexPageSide : std::uint8_t { eFrontSide, eBackSide };

// The units of Measure and CustomMediaSizeUnits.
enum XLmeasure : std::uint8_t { eInch, eMillimeter, eTenthOfMillimeter };

enum XLsourceType : std::uint8_t { eDefaultDataSource };
enum XLdataOrganization : std::uint8_t { eBinaryHighByteFirst, eBinaryLowByteFirst };  // of DataOrg

// Where errors and warnings are reported. The last three leave warnings out.
enum XLerrorReport : std::uint8_t {
    eNoReport,
    eBackChannel,
    eErrorPage,
    eBackChannelAndPage,
    eBackChannelForErrors,
    eErrorPageForErrors,
    eBackChannelAndPageForErrors,
};
