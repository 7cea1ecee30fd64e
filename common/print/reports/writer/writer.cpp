/*
 * Encodes a print job as PCL XL, from single bytes up to whole images, into a buffer that the
 * caller supplies. The operator functions write their attributes first and the operator last,
 * because an operator takes the attributes that stand before it. Output bytes pass through
 * ipage_reserve(), the one place that advances `used` and sets `failed`, so the other functions
 * need no checks of their own. Nothing here tracks the state of the job: the caller opens the
 * session, begins a page, draws, ends the page, closes the data source and ends the session, in
 * that order.
 */
#include "common/print/reports/writer/writer.h"

#include <algorithm>
#include <bit>
#include <initializer_list>

#include "common/print/reports/writer/environment.h"
#include "common/system/platform/product.h"

namespace {

using enum xl_attr;
using enum xl_op;
using enum xl_type;

// The same resolution as in the PJL headers, so a user unit is one dot as long as the page isn't
// scaled.
constexpr std::uint16_t units_per_inch_of_pages = 600;
constexpr std::uint8_t inch = 0;
constexpr std::uint8_t back_channel_and_error_page = 3;
constexpr std::uint8_t default_data_source = 0;
// Must agree with put_number() and with the ")" that begins the stream header, which both mean low
// byte first.
constexpr std::uint8_t low_byte_first = 1;
constexpr std::uint8_t portrait = 0;

// The size of one element, not of the whole value. The low three bits of the tag are the index:
// sint16_xy is 0xD3, 0xD3 & 7 is 3, and sizes[3] is 2 bytes. No xl_type has 6 or 7 there, which
// would lie past the table.
std::size_t element_size(xl_type type)
{
    constexpr std::size_t sizes[] = {1, 2, 4, 2, 4, 4};  // from ubyte to real32
    return sizes[static_cast<unsigned>(type) & 7];
}

// Reserves the whole number at once, so it's written completely or not at all: after a failure the
// span is empty and the loop doesn't run. Shifting gives the low byte first on any processor, as
// 0x0258 becomes 58 02.
void put_number(ipage_writer &writer, std::uint32_t number, std::size_t size)
{
    for (std::uint8_t &byte : ipage_reserve(writer, size)) {
        byte = static_cast<std::uint8_t>(number);
        number >>= 8;
    }
}

void put_type(ipage_writer &writer, xl_type type)
{
    ipage_put_byte(writer, static_cast<std::uint8_t>(type));
}

// The elements are std::int64_t so that both unsigned values and negative ints fit in the braces
// without narrowing. The cast keeps the two's complement, of which put_number() writes the low
// bytes: -2 as a sint16 is FE FF. Higher bits are cut without a sign of failure, so values must be
// in the range of the type.
void put_value(ipage_writer &writer, xl_type type, std::initializer_list<std::int64_t> elements)
{
    put_type(writer, type);
    for (std::int64_t element : elements)
        put_number(writer, static_cast<std::uint32_t>(element), element_size(type));
}

void put_id(ipage_writer &writer, xl_attr id)
{
    ipage_put_byte(writer, xl_attribute_tag);
    ipage_put_byte(writer, static_cast<std::uint8_t>(id));
}

// Writes only the tag and the length. The caller must append exactly `length` bytes, or the
// interpreter would take data for operators or the reverse.
void put_long_data_header(ipage_writer &writer, std::size_t length)
{
    ipage_put_byte(writer, xl_long_data_tag);
    put_number(writer, static_cast<std::uint32_t>(length), 4);
}

// Numbers travel to put_number() as integers, so a float has to go as its bits. 92.0 is 0x42B80000
// and is written as 00 00 B8 42, while a plain conversion would give the integer 92.
std::uint32_t bits_of(float value)
{
    return std::bit_cast<std::uint32_t>(value);
}

void put_real_xy_op(ipage_writer &writer, xl_attr id, float x, float y, xl_op op)
{
    ipage_put_attr_xy(writer, bits_of(x), bits_of(y), id, real32_xy);
    ipage_put_op(writer, op);
}

void put_point_op(ipage_writer &writer, xl_attr id, ipage_point point, xl_op op)
{
    ipage_put_attr_sint16_xy(writer, point, id);
    ipage_put_op(writer, op);
}

}  // namespace

// --- the texts around a stream

std::string ipage_long_pjl_header()
{
    // The line that begins with ")" is the header of the PCL XL stream and has to come last. Its
    // comment runs to the newline, and the binary data starts right after that.
    std::string header = "\033%-12345X@PJL JOB MODE=PRINTER\n"
                         "@PJL SET STRINGCODESET=UTF8\n@PJL SET DENSITY=LEVEL2\n"
                         "@PJL SET DUPLEX=OFF\n"
                         "@PJL SET BINDING=LONGEDGE\n"
                         "@PJL SET PAPERTYPE=PLAIN\n"
                         "@PJL SET RESOLUTION=600\n"
                         "@PJL ENTER LANGUAGE=PCLXL\n"
                         ") HP-PCL XL;3;0;Comment Copyright ";
    return header.append(product.maker).append(". All rights reserved.\n");
}

// --- bytes

std::span<std::uint8_t> ipage_reserve(ipage_writer &writer, std::size_t count)
{
    // Compares with the room left instead of adding to `used`, since a sum with a huge count could
    // wrap. The subtraction can't, as `used` never passes `capacity` here. A failure is kept: even
    // a byte that would fit is refused later, so the buffer holds an unbroken beginning of the job
    // and no gap in its middle.
    writer.failed = writer.failed || count > writer.capacity - writer.used;
    if (writer.failed)
        return {};
    std::span<std::uint8_t> room{writer.buffer + writer.used, count};
    writer.used += static_cast<std::uint32_t>(count);
    return room;
}

void ipage_put_byte(ipage_writer &writer, std::uint8_t byte)
{
    put_number(writer, byte, 1);
}

void ipage_put_op(ipage_writer &writer, xl_op op)
{
    ipage_put_byte(writer, static_cast<std::uint8_t>(op));
}

void ipage_put_bytes(ipage_writer &writer, byte_span data)
{
    // The copy goes by the size of the room, not of the data, so that nothing is copied when the
    // room is refused and empty.
    std::span<std::uint8_t> room = ipage_reserve(writer, data.size());
    std::copy_n(data.begin(), room.size(), room.begin());
}

void ipage_put_string(ipage_writer &writer, std::string_view text)
{
    ipage_put_bytes(writer, as_byte_span(text));
}

// --- attributes

void ipage_put_attr_scalar(ipage_writer &writer, std::uint32_t value, xl_attr id, xl_type type)
{
    put_value(writer, type, {value});
    put_id(writer, id);
}

void ipage_put_attr_xy(ipage_writer &writer, std::uint32_t x, std::uint32_t y, xl_attr id,
                       xl_type type)
{
    put_value(writer, type, {x, y});
    put_id(writer, id);
}

// Coordinates must lie between -32768 and 32767. At 600 units to the inch that is more than 54
// inches.
void ipage_put_attr_sint16_xy(ipage_writer &writer, ipage_point point, xl_attr id)
{
    put_value(writer, sint16_xy, {point.x, point.y});
    put_id(writer, id);
}

void ipage_put_attr_box(ipage_writer &writer, int x1, int y1, int x2, int y2, xl_attr id,
                        xl_type type)
{
    put_value(writer, type, {x1, y1, x2, y2});
    put_id(writer, id);
}

// The count is a value with a tag of its own, in the shortest type that holds it: 255 gives C0 FF,
// and 256 gives C1 00 01. It must not exceed 65535, the limit of a uint16.
void ipage_put_array_header(ipage_writer &writer, xl_type type, std::size_t count)
{
    put_type(writer, type);
    put_value(writer, count <= UINT8_MAX ? ubyte : uint16, {static_cast<std::int64_t>(count)});
}

void ipage_put_text_data(ipage_writer &writer, xl_attr id, byte_span elements)
{
    ipage_put_array_header(writer, ubyte_array, elements.size());
    ipage_put_bytes(writer, elements);
    put_id(writer, id);
}

void ipage_put_text_data(ipage_writer &writer, xl_attr id, std::span<const std::uint16_t> elements)
{
    ipage_put_array_header(writer, uint16_array, elements.size());
    // Element by element, not as a block of memory, so that the low byte comes first whatever the
    // order of the processor.
    for (std::uint16_t element : elements)
        put_number(writer, element, sizeof element);
    put_id(writer, id);
}

void ipage_put_name(ipage_writer &writer, xl_attr id, std::string_view name)
{
    put_type(writer, ubyte_array);
    // "Plain" becomes C8 C1 05 00 and its five letters, where ipage_put_text_data() would write C8
    // C0 05.
    put_value(writer, uint16, {std::ssize(name)});
    ipage_put_string(writer, name);
    put_id(writer, id);
}

void ipage_put_xspacing(ipage_writer &writer, byte_span advances)
{
    ipage_put_text_data(writer, XSpacingData, advances);
}

void ipage_put_embedded_bytes(ipage_writer &writer, byte_span data)
{
    // The length has one byte in the short form, so 255 bytes of data begin with FB FF, and 256
    // with FA 00 01 00 00.
    if (data.size() <= UINT8_MAX) {
        ipage_put_byte(writer, xl_short_data_tag);
        ipage_put_byte(writer, static_cast<std::uint8_t>(data.size()));
    } else {
        put_long_data_header(writer, data.size());
    }
    ipage_put_bytes(writer, data);
}

void ipage_put_ubyte_op(ipage_writer &writer, xl_attr id, std::uint8_t value, xl_op op)
{
    ipage_put_attr_scalar(writer, value, id, ubyte);
    ipage_put_op(writer, op);
}

// --- sessions and pages

void ipage_open_session(ipage_writer &writer)
{
    // The session must be open before its data source. At the end the order is reversed:
    // ipage_close_data_source(), then ipage_end_session().
    ipage_begin_session(writer, units_per_inch_of_pages);
    ipage_open_data_source(writer);
}

void ipage_begin_session(ipage_writer &writer, std::uint16_t units_per_inch)
{
    ipage_log("[Begin Job!]\n");
    ipage_put_attr_scalar(writer, inch, Measure, ubyte);
    ipage_put_attr_xy(writer, units_per_inch, units_per_inch, UnitsPerMeasure, uint16_xy);
    ipage_put_ubyte_op(writer, ErrorReport, back_channel_and_error_page, BeginSession);
}

void ipage_open_data_source(ipage_writer &writer)
{
    ipage_put_attr_scalar(writer, default_data_source, SourceType, ubyte);
    ipage_put_ubyte_op(writer, DataOrg, low_byte_first, OpenDataSource);
}

void ipage_close_data_source(ipage_writer &writer)
{
    ipage_put_op(writer, CloseDataSource);
}

void ipage_end_session(ipage_writer &writer)
{
    ipage_put_op(writer, EndSession);
}

void ipage_begin_page_media(ipage_writer &writer, const ipage_media &media)
{
    // Affects only the log. The size is written below in any case.
    if (media.size == ipage_media{}.size)
        ipage_log("Letter\n");
    ipage_put_attr_scalar(writer, portrait, Orientation, ubyte);
    ipage_put_attr_scalar(writer, media.source, MediaSource, ubyte);
    ipage_put_name(writer, MediaType, media.type);
    ipage_put_name(writer, MediaSize, media.size);
    ipage_put_op(writer, BeginPage);
    // Follows BeginPage because the graphics state belongs to the page. A later PopGS brings back
    // the state as it is here.
    ipage_put_op(writer, PushGS);
}

void ipage_end_page(ipage_writer &writer, std::uint16_t copies)
{
    ipage_put_attr_scalar(writer, copies, PageCopies, uint16);
    ipage_put_op(writer, EndPage);
}

// --- the graphics state

void ipage_set_page_origin(ipage_writer &writer, int x, int y)
{
    put_point_op(writer, PageOrigin, {x, y}, SetPageOrigin);
}

void ipage_set_page_scale(ipage_writer &writer, float x, float y)
{
    put_real_xy_op(writer, PageScale, x, y, SetPageScale);
}

void ipage_set_page_rotation(ipage_writer &writer, int angle)
{
    // A negative angle survives the unsigned parameter, as only its low two bytes are written: -90
    // becomes 0xFFFFFFA6, and then A6 FF.
    ipage_put_attr_scalar(writer, angle, PageAngle, sint16);
    ipage_put_op(writer, SetPageRotation);
}

void ipage_set_rop(ipage_writer &writer, std::uint8_t rop)
{
    ipage_put_ubyte_op(writer, ROP3, rop, SetROP);
}

void ipage_set_color_space(ipage_writer &writer, std::uint8_t space)
{
    ipage_put_ubyte_op(writer, ColorSpace, space, SetColorSpace);
}

void ipage_set_fill_mode(ipage_writer &writer, std::uint8_t mode)
{
    ipage_put_ubyte_op(writer, FillMode, mode, SetFillMode);
}

void ipage_set_null_pen(ipage_writer &writer)
{
    ipage_put_ubyte_op(writer, NullPen, 0, SetPenSource);
}

void ipage_set_pen_gray(ipage_writer &writer, std::uint8_t level)
{
    // The same operator as in ipage_set_null_pen(), so whichever of the two is called last decides
    // whether outlines are drawn.
    ipage_put_ubyte_op(writer, GrayLevel, level, SetPenSource);
}

void ipage_set_brush_gray(ipage_writer &writer, std::uint8_t level)
{
    ipage_put_ubyte_op(writer, GrayLevel, level, SetBrushSource);
}

void ipage_set_brush_rgb(ipage_writer &writer, std::uint8_t red, std::uint8_t green,
                         std::uint8_t blue)
{
    const std::uint8_t color[] = {red, green, blue};
    ipage_put_text_data(writer, RGBColor, color);
    ipage_put_op(writer, SetBrushSource);
}

// --- characters

void ipage_set_font(ipage_writer &writer, std::string_view name, float size,
                    std::uint16_t symbol_set)
{
    ipage_put_text_data(writer, FontName, as_byte_span(name));
    // The size is in user units, not in points: 92 units at 600 to the inch are 92 / 600 * 72, or
    // about 11 points.
    ipage_put_attr_scalar(writer, bits_of(size), CharSize, real32);
    ipage_put_attr_scalar(writer, symbol_set, SymbolSet, uint16);
    ipage_put_op(writer, SetFont);
}

void ipage_set_char_bold(ipage_writer &writer, float value)
{
    ipage_put_attr_scalar(writer, bits_of(value), CharBoldValue, real32);
    ipage_put_op(writer, SetCharBoldValue);
}

void ipage_set_char_shear(ipage_writer &writer, float x, float y)
{
    put_real_xy_op(writer, CharShear, x, y, SetCharShear);
}

void ipage_set_char_scale(ipage_writer &writer, float x, float y)
{
    put_real_xy_op(writer, CharScale, x, y, SetCharScale);
}

void ipage_set_char_attributes(ipage_writer &writer, std::uint8_t writing_mode)
{
    ipage_put_ubyte_op(writer, WritingMode, writing_mode, SetCharAttributes);
}

void ipage_set_char_sub_mode(ipage_writer &writer, std::uint8_t mode)
{
    // The attribute takes an array, so a single mode is sent as an array of one element: C8 C0 01,
    // the mode, F8 AC.
    ipage_put_text_data(writer, CharSubModeArray, byte_span{&mode, 1});
    ipage_put_op(writer, SetCharSubMode);
}

// --- paths

void ipage_set_cursor(ipage_writer &writer, int x, int y)
{
    put_point_op(writer, Point, {x, y}, SetCursor);
}

void ipage_new_path(ipage_writer &writer)
{
    ipage_put_op(writer, NewPath);
}

// The line starts at the cursor and leaves it at the end point, so calls in a row draw connected
// lines after one ipage_set_cursor().
void ipage_line_to(ipage_writer &writer, int x, int y)
{
    put_point_op(writer, EndPoint, {x, y}, LinePath);
}

void ipage_rectangle_path(ipage_writer &writer, int x1, int y1, int x2, int y2)
{
    ipage_put_attr_box(writer, x1, y1, x2, y2, BoundingBox, sint16_box);
    ipage_put_op(writer, RectanglePath);
}

// `count` is in points, while the length of the data is in bytes: three points of two sint16 each
// are 12 bytes, which begin with FB 0C. The points are copied as they are, so the caller must
// supply them low byte first and in the form that `point_type` tells.
void ipage_put_path_points(ipage_writer &writer, std::uint16_t count, std::uint8_t point_type,
                           xl_op op, byte_span points)
{
    ipage_put_attr_scalar(writer, count, NumberOfPoints, uint16);
    ipage_put_ubyte_op(writer, PointType, point_type, op);
    ipage_put_embedded_bytes(writer, points);
}

void ipage_close_subpath(ipage_writer &writer)
{
    ipage_put_op(writer, CloseSubPath);
}

void ipage_paint_path(ipage_writer &writer)
{
    ipage_put_op(writer, PaintPath);
}

// --- images

void ipage_begin_image(ipage_writer &writer, int x, int y, const ipage_image_params &image)
{
    // The image is placed at the cursor. This has to come before the attributes below, because
    // SetCursor would otherwise take them in place of BeginImage.
    ipage_set_cursor(writer, x, y);
    ipage_put_attr_scalar(writer, image.color_mapping, ColorMapping, ubyte);
    ipage_put_attr_scalar(writer, image.color_depth, ColorDepth, ubyte);
    ipage_put_attr_scalar(writer, image.source_width, SourceWidth, uint16);
    ipage_put_attr_scalar(writer, image.source_height, SourceHeight, uint16);
    // The source size is in pixels and this one in user units, so the image is scaled when they
    // differ.
    ipage_put_attr_xy(writer, image.destination_width, image.destination_height, DestinationSize,
                      uint16_xy);
    ipage_put_op(writer, BeginImage);
}

void ipage_read_image(ipage_writer &writer, int start_line, int block_height,
                      std::uint8_t compression, std::uint32_t data_length)
{
    ipage_put_attr_scalar(writer, start_line, StartLine, uint16);
    ipage_put_attr_scalar(writer, block_height, BlockHeight, uint16);
    ipage_put_ubyte_op(writer, CompressMode, compression, ReadImage);
    // Uses the long form even for short data. For 49 rows of 64 bytes the length is 3136, or
    // 0x0C40, written as 40 0C 00 00.
    put_long_data_header(writer, data_length);
}

void ipage_put_image(ipage_writer &writer, int x, int y, const ipage_image_params &image,
                     byte_span rows)
{
    // Set before the image begins, and not restored afterwards, so what is drawn next needs its
    // own operation if it differs.
    ipage_set_rop(writer, xl_rop_copy_source);
    ipage_begin_image(writer, x, y, image);
    ipage_read_image(writer, 0, image.source_height, xl_no_compression,
                     static_cast<std::uint32_t>(rows.size()));
    ipage_put_bytes(writer, rows);
    ipage_put_op(writer, EndImage);
}
