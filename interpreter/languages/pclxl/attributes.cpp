/*
 * Gathers the attributes that precede a PCL XL operator and hands them out with their types
 * checked. XLReadAttributeValue() stores the bytes of a value, then reads its ID and adds the
 * entry to one shared list; the getters search that list through XLgetAttr(). A getter that fails
 * reports an error and still returns something, usually zeros, so callers must ask XLfailed()
 * before trusting a result. Attributes and arrays handed out are views of the stored bytes, and
 * end with XLdropAttributes(), which empties the list for the next operator.
 */
#include "interpreter/languages/pclxl/attributes.h"

#include <algorithm>
#include <bit>

#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/operators.h"
#include "interpreter/languages/pclxl/reader.h"
#include "interpreter/languages/pclxl/trace.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

// Bounds the blocks as well as the entries, since a value takes at most one block.
constexpr std::size_t MAX_ATTRIBUTES = 16;

// The values of ordinary lists lie in `room`. Longer ones get blocks of their own.
struct {
    std::array<XLAttribute, MAX_ATTRIBUTES> entries;
    std::size_t count;
    std::array<std::uint8_t, 4096> room;
    // The bytes of `room` from here on are free. Space is given back only all at once, in
    // XLdropAttributes().
    std::size_t room_used;
    std::array<std::uint8_t *, MAX_ATTRIBUTES> blocks;
    std::size_t block_count;
} XLAttributeStack;

// The low three bits of a tag tell the element type, so a single number, an array, a pair and a
// box of 16-bit unsigned numbers all give XL_UINT16.
constexpr int element_type(int type)
{
    return XL_UBYTE | (type & 7);
}

struct element_kind {
    std::size_t size;
    const char *name;
};

constexpr element_kind kind_of(int type)
{
    constexpr element_kind kinds[8] = {{1, "Uint8"},  {2, "Uint16"}, {4, "Uint32"},
                                       {2, "Sint16"}, {4, ""},       {4, "Real32"}};
    return kinds[type & 7];
}

constexpr std::size_t element_size(int type)
{
    return kind_of(type).size;
}

// Relies on the order of the tags: single values, arrays, pairs, then boxes. read_element_count()
// does too.
constexpr bool is_array(int type)
{
    return type >= XL_UBYTE_ARRAY && type < XL_UBYTE_XY;
}

// The length has a tag of its own and counts elements, not bytes. At the end of the data, or after
// an illegal tag, it is 0.
std::size_t XLReadArrayLength()
{
    int tag = XLreadByte();
    if (tag == XL_UBYTE)
        return std::max(XLreadByte(), 0);
    if (tag == XL_UINT16)
        return XLReadUint16();
    if (tag >= 0)
        DBGwarn(DBGPCLXL, "Illegal Tag while getting array length\n");
    return 0;
}

// For an array this consumes the length from the stream, so it must be called exactly once, before
// the value is read.
std::size_t read_element_count(int type)
{
    if (is_array(type))
        return XLReadArrayLength();
    return type >= XL_UBYTE_BOX ? 4 : type >= XL_UBYTE_XY ? 2 : 1;
}

std::span<std::uint8_t> room_for(int type, std::size_t size)
{
    auto &stack = XLAttributeStack;
    // A value too long for the rest of `room` doesn't close it: with 4000 bytes used, one of 100
    // gets a block, and a later one of 90 still fits. An empty array always fits, so no block is
    // requested for it.
    if (size <= stack.room.size() - stack.room_used) {
        stack.room_used += size;
        return {stack.room.data() + stack.room_used - size, size};
    }
    auto *block = static_cast<std::uint8_t *>(PDI1alloc(size));
    if (!block) {
        DBGwarn(DBGPCLXL, "Read%sArrayAttribute(): Insufficient memory.\n", kind_of(type).name);
        XLreportError(XLerror::InsufficientMemory);
        // An empty array gives an empty span too, so the caller tells failure by XLfailed().
        return {};
    }
    stack.blocks[stack.block_count++] = block;
    return {block, size};
}

// The ID follows the value in the stream. It isn't compared with the known ones here: an unknown
// ID is stored like any other, and name_of() has a text for it.
XLattr read_id()
{
    int tag = XLreadByte();
    if (tag == XL_SHORT_ID || tag == XL_LONG_ID)
        return static_cast<XLattr>(tag == XL_SHORT_ID ? XLreadByte() : XLReadUint16());
    // The report counts the value as an operator without a name.
    XLcurrentOperator = XL_NO_OPERATOR;
    ++XLtopFrame().XLoperatorPosition;
    XLreportError(XLerror::IllegalAttribute);
    return {};
}

const char *name_of(XLattr id)
{
    switch (id) {
#define XL_ATTRIBUTE_NAME(name, number)                                                            \
    case XLattr::name:                                                                             \
        return #name;
        XL_ATTRIBUTES(XL_ATTRIBUTE_NAME)
#undef XL_ATTRIBUTE_NAME
    }
    return "UnspecifiedAttribute";
}

void trace(const XLAttribute &attribute)
{
    BIOSprintf("PCLXL() attribute value: ");
    if (is_array(attribute.type))
        BIOSprintf("[array length %d] ", static_cast<int>(attribute.size()));
    else
        for (std::size_t i = 0; i < attribute.size(); ++i)
            BIOSprintf(element_type(attribute.type) == XL_REAL32 ? "%f " : "%.0f ", attribute[i]);
    BIOSprintf("attribute ID:  %s\n", name_of(attribute.id));
}

// If an ID occurs twice, the value read first wins.
const XLAttribute *find(XLattr id)
{
    for (const XLAttribute &attribute : XLattributes())
        if (attribute.id == id)
            return &attribute;
    return nullptr;
}

template <class T>
PDIpointOf<T> get_pair(XLattr id, std::initializer_list<XLdataType> types)
{
    XLAttribute pair = XLgetAttr(id, types);
    return {static_cast<T>(pair[0]), static_cast<T>(pair[1])};
}

}  // namespace

// Counts elements: six bytes of XL_UINT16_ARRAY make three.
std::size_t XLAttribute::size() const
{
    return bytes.size() / element_size(type);
}

double XLAttribute::operator[](std::size_t index) const
{
    // Makes the empty attribute of a failed XLgetAttr() read as 0 at any index, which the getters
    // for numbers, pairs and boxes rely on.
    if (index * element_size(type) >= bytes.size())
        return 0;
    const std::uint8_t *element = &bytes[index * element_size(type)];
    // The low byte comes first: 34 12 is 0x1234. As XL_SINT16, FF FF becomes -1 through the cast.
    auto low_half = [&] { return element[0] | element[1] << 8; };
    auto whole = [&] { return byte_reader({element, 4}).le32(); };
    switch (element_type(type)) {
    case XL_UBYTE:
        return element[0];
    case XL_UINT16:
        return low_half();
    case XL_SINT16:
        return static_cast<std::int16_t>(low_half());
    case XL_UINT32:
        return whole();
    default:
        // The bits are reinterpreted, not converted: 00 00 80 3F is 0x3F800000, or 1.0.
        return std::bit_cast<float>(whole());
    }
}

// Accepts only tags whose element has a size and a name in kind_of(). Arrays of 32-bit unsigned
// integers and boxes of 32-bit numbers are refused.
bool XLisDataTypeTag(int tag)
{
    switch (tag) {
    case XL_UBYTE ... XL_SINT16:
    case XL_REAL32:
    case XL_UBYTE_ARRAY:
    case XL_UINT16_ARRAY:
    case XL_SINT16_ARRAY:
    case XL_REAL32_ARRAY:
    case XL_UBYTE_XY ... XL_SINT16_XY:
    case XL_REAL32_XY:
    case XL_UBYTE_BOX:
    case XL_UINT16_BOX:
    case XL_SINT16_BOX:
        return true;
    default:
        return false;
    }
}

void XLReadAttributeValue(int tag)
{
    auto &stack = XLAttributeStack;
    // Checked before anything is read, so a full list leaves the value in the stream.
    if (!XLcheck(stack.count < MAX_ATTRIBUTES, XLerror::InternalOverflow))
        return;
    std::span<std::uint8_t> value = room_for(tag, read_element_count(tag) * element_size(tag));
    if (XLfailed() || !XLreadBytes(value))
        return;
    XLAttribute attribute{read_id(), static_cast<XLdataType>(tag), value};
    if (XLfailed())
        return;
    // Only a complete attribute enters the list. The bytes of a failed one stay occupied until
    // XLdropAttributes().
    stack.entries[stack.count++] = attribute;
    if (DBGmask(DBGPCLXL) & XL_TRACE_PARSER)
        trace(attribute);
}

std::span<const XLAttribute> XLattributes()
{
    return {XLAttributeStack.entries.data(), XLAttributeStack.count};
}

void XLdropAttributes()
{
    auto &stack = XLAttributeStack;
    while (stack.block_count > 0)
        PDI1free(stack.blocks[--stack.block_count]);
    stack.count = stack.room_used = 0;
}

// Reports no error, unlike the getters, and so suits optional attributes.
bool XLhasAttr(XLattr id)
{
    return find(id) != nullptr;
}

// Counts how many of the given IDs are present; one that was sent twice counts once.
int XLcountAttrs(std::initializer_list<XLattr> ids)
{
    return std::ranges::count_if(ids, XLhasAttr);
}

// Tells a missing attribute from one of the wrong type. The types must match exactly, as nothing
// is converted here.
XLAttribute XLgetAttr(XLattr id, std::initializer_list<XLdataType> types)
{
    const XLAttribute *attribute = find(id);
    if (attribute && std::ranges::count(types, attribute->type) != 0)
        return *attribute;
    XLreportError(attribute ? XLerror::IllegalAttributeDataType : XLerror::MissingAttribute);
    return {};
}

// `highest` is itself allowed. The 0 returned after an error can also be a proper value.
std::uint8_t XLgetAttrUbyte(XLattr id, int highest)
{
    int value = XLgetAttr(id, {XL_UBYTE})[0];
    return XLcheck(value <= highest, XLerror::IllegalAttributeValue) ? value : 0;
}

std::uint16_t XLgetAttrUint16(XLattr id)
{
    return XLgetAttr(id, {XL_UINT16})[0];
}

std::uint16_t XLgetAttrUbyteOrUint16(XLattr id)
{
    return XLgetAttr(id, {XL_UBYTE, XL_UINT16})[0];
}

std::uint32_t XLgetAttrUint32(XLattr id)
{
    return XLgetAttr(id, {XL_UINT32})[0];
}

std::int16_t XLgetAttrSint16(XLattr id)
{
    return XLgetAttr(id, {XL_SINT16})[0];
}

PDIipoint XLgetAttrXY(XLattr id)
{
    return get_pair<std::int32_t>(id, {XL_UBYTE_XY, XL_UINT16_XY, XL_SINT16_XY});
}

PDIipoint XLgetAttrUint16XY(XLattr id)
{
    return get_pair<std::int32_t>(id, {XL_UINT16_XY});
}

PDIipoint XLgetAttrSint16XY(XLattr id)
{
    return get_pair<std::int32_t>(id, {XL_SINT16_XY});
}

PDIpoint XLgetAttrXYReal(XLattr id)
{
    return get_pair<float>(id, {XL_UBYTE_XY, XL_UINT16_XY, XL_REAL32_XY});
}

PDIpoint XLgetAttrUint16OrRealXY(XLattr id)
{
    return get_pair<float>(id, {XL_UINT16_XY, XL_REAL32_XY});
}

PDIibox XLgetAttrBox(XLattr id)
{
    XLAttribute box = XLgetAttr(id, {XL_UBYTE_BOX, XL_UINT16_BOX, XL_SINT16_BOX});
    return {PDItoInt(box[0]), PDItoInt(box[1]), PDItoInt(box[2]), PDItoInt(box[3])};
}

byte_span XLgetAttrUbyteArray(XLattr id)
{
    return XLgetAttr(id, {XL_UBYTE_ARRAY}).bytes;
}

XLAttribute XLgetAttrName(XLattr id)
{
    return XLgetAttr(id, {XL_UBYTE_ARRAY, XL_UINT16_ARRAY});
}

XLAttribute XLgetAttrArray(XLattr id)
{
    return XLgetAttr(id, {XL_UBYTE_ARRAY, XL_UINT16_ARRAY, XL_SINT16_ARRAY});
}

std::uint8_t XLgetAttrDepth(XLattr id)
{
    constexpr std::uint8_t bits[] = {1, 4, 8};
    // Turns the values 0, 1 and 2 of XLdepth into bits per sample. After an error the result is 1,
    // so XLrequireEightBits() fails for a missing attribute too.
    return bits[XLgetAttrUbyte(id, std::size(bits) - 1)];
}

void XLrequireEightBits(XLattr id)
{
    XLcheck(XLgetAttrDepth(id) == 8, XLerror::IllegalAttributeValue);
}

std::uint8_t XLgetAttrGray(XLattr id)
{
    XLAttribute gray = XLgetAttr(id, {XL_UBYTE, XL_REAL32});
    float level = gray[0];
    // A real level out of range is clamped without an error: 1.5 gives 255. XLgetAttrRGB() reports
    // such a level instead.
    return std::clamp(PDItoInt(gray.type == XL_REAL32 ? level * 255 : level), 0, 255);
}

std::array<std::uint8_t, 3> XLgetAttrRGB(XLattr id)
{
    XLAttribute color = XLgetAttr(id, {XL_UBYTE_ARRAY, XL_REAL32_ARRAY});
    std::array<std::uint8_t, 3> levels{};
    if (!XLcheck(color.size() >= levels.size(), XLerror::IllegalArraySize))
        return levels;
    // Further elements are ignored. Real levels are rounded, 0.5 giving 128, and one outside 0 to
    // 1 leaves its component at 0.
    for (std::size_t i = 0; i < levels.size(); ++i)
        if (color.type == XL_UBYTE_ARRAY)
            levels[i] = color[i];
        else if (XLcheck(color[i] >= 0 && color[i] <= 1, XLerror::IllegalAttributeValue))
            levels[i] = color[i] * 255 + 0.5;
    return levels;
}
