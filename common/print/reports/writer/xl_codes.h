// xl_codes.h: the published codes of PCL XL that the printer's own pages use.
//
// A value is its type's tag and its bytes, low byte first. An attribute is a value, 0xF8 and the
// attribute's id. An operator is one byte, and follows its attributes.
#pragma once

#include <cstdint>

// The low three bits give the type of the elements.
enum class xl_type : std::uint8_t {
    // clang-format off
    ubyte = 0xC0, uint16, uint32, sint16, sint32, real32,
    ubyte_array = 0xC8, uint16_array,
    ubyte_xy = 0xD0, uint16_xy, uint32_xy, sint16_xy, sint32_xy, real32_xy,
    ubyte_box = 0xE0, uint16_box, uint32_box, sint16_box, sint32_box, real32_box,
    // clang-format on
};

constexpr std::uint8_t xl_attribute_tag = 0xF8;
constexpr std::uint8_t xl_long_data_tag = 0xFA;   // a length of four bytes follows, and the data
constexpr std::uint8_t xl_short_data_tag = 0xFB;  // a length of one byte follows, and the data

enum class xl_attr : std::uint8_t {
    ColorSpace = 3,
    NullBrush = 4,
    NullPen = 5,
    GrayLevel = 9,
    RGBColor = 11,
    MediaSize = 37,
    MediaSource = 38,
    MediaType = 39,
    Orientation = 40,
    PageAngle = 41,
    PageOrigin = 42,
    PageScale = 43,
    ROP3 = 44,
    TxMode = 45,
    PageCopies = 49,
    BoundingBox = 66,
    EndPoint = 69,
    FillMode = 70,
    PenWidth = 75,
    Point = 76,
    NumberOfPoints = 77,
    StartPoint = 79,
    PointType = 80,
    ColorDepth = 98,
    BlockHeight = 99,
    ColorMapping = 100,
    CompressMode = 101,
    DestinationSize = 103,
    SourceHeight = 107,
    SourceWidth = 108,
    StartLine = 109,
    DataOrg = 130,
    Measure = 134,
    SourceType = 136,
    UnitsPerMeasure = 137,
    ErrorReport = 143,
    CharCode = 162,
    CharDataSize = 163,
    CharScale = 164,
    CharShear = 165,
    CharSize = 166,
    FontHeaderLength = 167,
    FontName = 168,
    FontFormat = 169,
    SymbolSet = 170,
    TextData = 171,
    CharSubModeArray = 172,
    WritingMode = 173,
    XSpacingData = 175,
    CharBoldValue = 177,
};

enum class xl_op : std::uint8_t {
    BeginSession = 0x41,
    EndSession = 0x42,
    BeginPage = 0x43,
    EndPage = 0x44,
    OpenDataSource = 0x48,
    CloseDataSource = 0x49,
    BeginFontHeader = 0x4F,
    ReadFontHeader = 0x50,
    EndFontHeader = 0x51,
    BeginChar = 0x52,
    ReadChar = 0x53,
    EndChar = 0x54,
    SetCharAttributes = 0x56,
    PopGS = 0x60,
    PushGS = 0x61,
    SetBrushSource = 0x63,
    SetCharScale = 0x65,
    SetCharShear = 0x66,
    SetClipToPage = 0x69,
    SetColorSpace = 0x6A,
    SetCursor = 0x6B,
    SetFillMode = 0x6E,
    SetFont = 0x6F,
    SetPageDefaultCTM = 0x74,
    SetPageOrigin = 0x75,
    SetPageRotation = 0x76,
    SetPageScale = 0x77,
    SetPaintTxMode = 0x78,
    SetPenSource = 0x79,
    SetPenWidth = 0x7A,
    SetROP = 0x7B,
    SetSourceTxMode = 0x7C,
    SetCharBoldValue = 0x7D,
    SetCharSubMode = 0x81,
    CloseSubPath = 0x84,
    NewPath = 0x85,
    PaintPath = 0x86,
    BezierPath = 0x93,
    ChordPath = 0x97,
    LinePath = 0x9B,
    RectanglePath = 0xA1,
    Text = 0xA8,
    BeginImage = 0xB0,
    ReadImage = 0xB1,
    EndImage = 0xB2,
};

// --- values of attributes

constexpr std::uint8_t xl_default_media_source = 0, xl_automatic_media_source = 1;
constexpr std::uint8_t xl_gray_space = 1;
constexpr std::uint8_t xl_black = 0, xl_white = 255;
constexpr std::uint8_t xl_rop_copy_source = 204, xl_rop_copy_paint = 240;
constexpr std::uint8_t xl_opaque = 0;
constexpr std::uint8_t xl_non_zero_winding = 0, xl_even_odd = 1;
constexpr std::uint8_t xl_sint16_points = 3;
constexpr std::uint8_t xl_horizontal_writing = 0;
constexpr std::uint8_t xl_usual_glyphs = 0;  // a font may have others for vertical text
constexpr std::uint8_t xl_direct_pixel = 0;
constexpr std::uint8_t xl_1_bit = 0, xl_8_bit = 2;
constexpr std::uint8_t xl_no_compression = 0;
