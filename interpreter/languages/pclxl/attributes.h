// attributes.h: the values that stand before an operator, and how the operator takes them.
//
//     attribute = data type tag, value, XL_SHORT_ID and an id byte (or XL_LONG_ID and two)
//     value     = a number, an x y pair, a box of four, or a tagged count and so many elements
//
// The main loop has refused the attributes that the operator doesn't know (operators.cpp), and
// drops the list afterwards. An accessor reports MissingAttribute or IllegalAttributeDataType and
// then returns zeros, so ask XLhasAttr() first for an optional one. Of two with one id, the first
// counts. A call whose result isn't used checks a value that makes no difference to the printer.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/graphics/device/geometry.h"
#include "interpreter/languages/pclxl/attribute_ids.h"

// The low three bits tell the kind of the elements.
enum XLdataType : std::uint8_t {
    XL_UBYTE = 0xc0,
    XL_UINT16,
    XL_UINT32,
    XL_SINT16,
    XL_REAL32 = 0xc5,
    XL_UBYTE_ARRAY = 0xc8,
    XL_UINT16_ARRAY,
    XL_SINT16_ARRAY = 0xcb,
    XL_REAL32_ARRAY = 0xcd,
    XL_UBYTE_XY = 0xd0,
    XL_UINT16_XY,
    XL_UINT32_XY,
    XL_SINT16_XY,
    XL_REAL32_XY = 0xd5,
    XL_UBYTE_BOX = 0xe0,
    XL_UINT16_BOX,
    XL_SINT16_BOX = 0xe3,
};

// Valid until the operator has ended.
struct XLAttribute {
    XLattr id{};
    XLdataType type = XL_UBYTE;
    byte_span bytes;  // the elements, as they came

    std::size_t size() const;

    // Exact for every type, and 0 beyond the end.
    double operator[](std::size_t index) const;
};

bool XLisDataTypeTag(int tag);

// For the main loop: adds the attribute that begins with this tag to the list.
void XLReadAttributeValue(int tag);
std::span<const XLAttribute> XLattributes();
void XLdropAttributes();

bool XLhasAttr(XLattr id);
int XLcountAttrs(std::initializer_list<XLattr> ids);  // how many of these were given

XLAttribute XLgetAttr(XLattr id, std::initializer_list<XLdataType> types);

// A value above `highest` is IllegalAttributeValue.
std::uint8_t XLgetAttrUbyte(XLattr id, int highest = 255);
std::uint16_t XLgetAttrUint16(XLattr id);
std::uint16_t XLgetAttrUbyteOrUint16(XLattr id);
std::uint32_t XLgetAttrUint32(XLattr id);
std::int16_t XLgetAttrSint16(XLattr id);

PDIipoint XLgetAttrXY(XLattr id);  // two bytes, or 16-bit numbers with or without a sign
PDIipoint XLgetAttrUint16XY(XLattr id);
PDIipoint XLgetAttrSint16XY(XLattr id);
PDIpoint XLgetAttrXYReal(XLattr id);  // two bytes, 16-bit numbers without a sign, or reals
PDIpoint XLgetAttrUint16OrRealXY(XLattr id);
PDIibox XLgetAttrBox(XLattr id);

byte_span XLgetAttrUbyteArray(XLattr id);
XLAttribute XLgetAttrName(XLattr id);   // characters of 8 or 16 bits
XLAttribute XLgetAttrArray(XLattr id);  // integers of any type

// A depth: 1, 4 or 8 bits. The second reports IllegalAttributeValue for any but 8.
std::uint8_t XLgetAttrDepth(XLattr id);
void XLrequireEightBits(XLattr id);

// Levels from 0 to 255, given as bytes or as reals from 0 to 1.
std::uint8_t XLgetAttrGray(XLattr id);
std::array<std::uint8_t, 3> XLgetAttrRGB(XLattr id);
