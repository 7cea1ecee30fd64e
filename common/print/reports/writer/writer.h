// writer.h: appends the pieces of a print job to a buffer: PJL lines, and PCL XL of class 3.0 with
// the low byte first.
//
// What doesn't fit is dropped, with all that follows, and marks the writer as failed. So its owner
// checks once, at the end.
// The files of this folder also go into the build's tool that makes the prebuilt pages. Beside
// common/base, they need only environment.h and product.h of the firmware.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "common/base/bytes/byte_reader.h"
#include "common/print/reports/writer/xl_codes.h"

constexpr std::uint32_t ipage_buffer_size = 8 * 1024 * 1024;

struct ipage_writer {
    std::uint32_t used = 0;  // bytes in the buffer
    bool failed = false;     // the job is incomplete
    bool busy = false;       // the interpreter has yet to read it
    std::uint8_t *buffer = nullptr;
    std::uint32_t capacity = ipage_buffer_size;
};

// A position, in user units.
struct ipage_point {
    int x, y;
};

// --- the texts around a stream

#define IPAGE_UEL "\033%-12345X"

std::string ipage_long_pjl_header();
constexpr std::string_view ipage_long_trailer = IPAGE_UEL "@PJL EOJ\n" IPAGE_UEL;

constexpr std::string_view ipage_short_pjl_header =
    "@PJL JOB MODE=PRINTER\n@PJL SET DUPLEX=OFF\n@PJL SET RESOLUTION=600\n"
    "@PJL ENTER LANGUAGE=PCLXL\n) HP-PCL XL;3;0;Comment\n";
constexpr std::string_view ipage_job_trailer = IPAGE_UEL "@PJL EOJ\n";

#undef IPAGE_UEL

// --- bytes

// Room for `count` more bytes, which the caller fills. Empty when there is none.
std::span<std::uint8_t> ipage_reserve(ipage_writer &writer, std::size_t count);

void ipage_put_byte(ipage_writer &writer, std::uint8_t byte);
void ipage_put_op(ipage_writer &writer, xl_op op);
void ipage_put_bytes(ipage_writer &writer, byte_span data);
void ipage_put_string(ipage_writer &writer, std::string_view text);

// --- attributes. A real32 is given as its bit pattern.

void ipage_put_attr_scalar(ipage_writer &writer, std::uint32_t value, xl_attr id, xl_type type);
void ipage_put_attr_xy(ipage_writer &writer, std::uint32_t x, std::uint32_t y, xl_attr id,
                       xl_type type);
void ipage_put_attr_sint16_xy(ipage_writer &writer, ipage_point point, xl_attr id);
void ipage_put_attr_box(ipage_writer &writer, int x1, int y1, int x2, int y2, xl_attr id,
                        xl_type type);

// Begins an array. The caller appends its elements and the attribute's id.
void ipage_put_array_header(ipage_writer &writer, xl_type type, std::size_t count);
// An array as the value of any attribute, not only of TextData.
void ipage_put_text_data(ipage_writer &writer, xl_attr id, byte_span elements);
void ipage_put_text_data(ipage_writer &writer, xl_attr id, std::span<const std::uint16_t> elements);
// The same for a name whose length is written as a uint16, however short it is.
void ipage_put_name(ipage_writer &writer, xl_attr id, std::string_view name);
void ipage_put_xspacing(ipage_writer &writer, byte_span advances);

// The data of the operator before it, in the short form where it fits.
void ipage_put_embedded_bytes(ipage_writer &writer, byte_span data);

// --- operators with their attributes

void ipage_put_ubyte_op(ipage_writer &writer, xl_attr id, std::uint8_t value, xl_op op);

// Begins a session of 600 units to the inch, and opens its data source.
void ipage_open_session(ipage_writer &writer);
void ipage_begin_session(ipage_writer &writer, std::uint16_t units_per_inch);
void ipage_open_data_source(ipage_writer &writer);
void ipage_close_data_source(ipage_writer &writer);
void ipage_end_session(ipage_writer &writer);

struct ipage_media {
    std::uint8_t source = xl_default_media_source;
    std::string_view type = "Plain";
    std::string_view size = "LETTER";
};
// Begins a portrait page, and pushes the graphics state.
void ipage_begin_page_media(ipage_writer &writer, const ipage_media &media = {});
void ipage_end_page(ipage_writer &writer, std::uint16_t copies);

// --- the graphics state. xl_codes.h has the codes.

void ipage_set_page_origin(ipage_writer &writer, int x, int y);
void ipage_set_page_scale(ipage_writer &writer, float x, float y);
void ipage_set_page_rotation(ipage_writer &writer, int angle);  // in degrees

void ipage_set_rop(ipage_writer &writer, std::uint8_t rop);
void ipage_set_color_space(ipage_writer &writer, std::uint8_t space);
void ipage_set_fill_mode(ipage_writer &writer, std::uint8_t mode);
// No pen, so that outlines aren't drawn.
void ipage_set_null_pen(ipage_writer &writer);
void ipage_set_pen_gray(ipage_writer &writer, std::uint8_t level);
void ipage_set_brush_gray(ipage_writer &writer, std::uint8_t level);
void ipage_set_brush_rgb(ipage_writer &writer, std::uint8_t red, std::uint8_t green,
                         std::uint8_t blue);

void ipage_set_font(ipage_writer &writer, std::string_view name, float size,
                    std::uint16_t symbol_set);
void ipage_set_char_bold(ipage_writer &writer, float value);
void ipage_set_char_shear(ipage_writer &writer, float x, float y);
void ipage_set_char_scale(ipage_writer &writer, float x, float y);
void ipage_set_char_attributes(ipage_writer &writer, std::uint8_t writing_mode);
void ipage_set_char_sub_mode(ipage_writer &writer, std::uint8_t mode);

void ipage_set_cursor(ipage_writer &writer, int x, int y);
void ipage_new_path(ipage_writer &writer);
void ipage_line_to(ipage_writer &writer, int x, int y);
void ipage_rectangle_path(ipage_writer &writer, int x1, int y1, int x2, int y2);
// A path operator that takes its points as data.
void ipage_put_path_points(ipage_writer &writer, std::uint16_t count, std::uint8_t point_type,
                           xl_op op, byte_span points);
void ipage_close_subpath(ipage_writer &writer);
void ipage_paint_path(ipage_writer &writer);

// --- images

struct ipage_image_params {
    std::uint8_t color_mapping = xl_direct_pixel;
    std::uint8_t color_depth = xl_8_bit;
    int source_width, source_height;
    int destination_width, destination_height;
};
void ipage_begin_image(ipage_writer &writer, int x, int y, const ipage_image_params &image);
// The caller appends the data. Rows are filled up to a multiple of four bytes.
void ipage_read_image(ipage_writer &writer, int start_line, int block_height,
                      std::uint8_t compression, std::uint32_t data_length);
// A whole image, in one uncompressed block. It replaces the raster operation by "copy source".
void ipage_put_image(ipage_writer &writer, int x, int y, const ipage_image_params &image,
                     byte_span rows);
