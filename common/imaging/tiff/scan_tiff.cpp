// scan_tiff.cpp: the file is little-endian, with one directory.
//
//     0     "II", 42, the directory's offset
//     8     the number of entries, the entries, and 0: no other directory
//     278   the resolutions, and with colours 8, 8, 8: the bits of their samples
//     then  the program's name
//     320   the JPEG file
#include "common/imaging/tiff/scan_tiff.h"

#include <cstring>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/dbg.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_page_info.h"
#include "common/system/platform/product.h"

namespace {

// The directory takes 2 + 22 * 12 + 4 = 270 bytes from offset 8, so the resolutions begin at 278.
// They are two rationals of 8 bytes, which leads to 294. Another entry in the directory would move
// both offsets by 12.
constexpr std::uint32_t directory_offset = 8, resolution_offset = 278, bits_offset = 294,
                        jpeg_offset = 320;
constexpr std::uint32_t sample_bits = 8;
// Three short words don't fit into the 4 bytes of an entry's value, so colour pages keep them
// outside the directory.
constexpr std::uint32_t color_bits_size = 6;

enum field_tag : std::uint16_t {
    new_subfile_type = 254,
    image_width = 256,
    image_length = 257,
    bits_per_sample = 258,
    compression = 259,
    photometric_interpretation = 262,
    fill_order = 266,
    strip_offsets = 273,
    orientation = 274,
    samples_per_pixel = 277,
    rows_per_strip = 278,
    strip_byte_counts = 279,
    x_resolution = 282,
    y_resolution = 283,
    resolution_unit = 296,
    page_number = 297,
    software = 305,
    jpeg_process = 512,
    jpeg_file_offset = 513,
    jpeg_file_length = 514,
    ycbcr_subsampling = 530,
    ycbcr_positioning = 531,
};
enum field_type : std::uint16_t { ascii = 2, short_word = 3, long_word = 4, rational = 5 };

// An entry takes 12 bytes in the file. It is written field by field, so the layout in memory
// doesn't matter.
struct ifd_entry {
    field_tag tag;
    field_type type;
    std::uint32_t count;
    std::uint32_t value;  // or the offset of what is longer than 4 bytes
};

// Two short words in the place of a long one.
constexpr std::uint32_t pair(std::uint32_t first, std::uint32_t second)
{
    // In little-endian order the low half comes first: pair(0, 1) is written as the bytes 0, 0, 1,
    // 0.
    return second << 16 | first;
}

void write_directory(byte_writer &out, const jpeg_page_info &image)
{
    constexpr std::uint32_t page_of_document = 2, jpeg_compression = 7, black_is_zero = 1,
                            ycbcr = 6, from_high_bit = 1, top_left = 1, inch = 2,
                            lossless_process = 14, cosited = 2;
    const bool grey = image.is_grey();
    const std::uint32_t samples = grey ? 1 : 3;
    // TIFF wants the entries in ascending order of their tags. The offsets among the values must
    // agree with what write_header() puts behind the directory.
    const ifd_entry entries[] = {
        {new_subfile_type, long_word, 1, page_of_document},
        {image_width, long_word, 1, image.width},
        {image_length, long_word, 1, image.height},
        {bits_per_sample, short_word, samples, grey ? sample_bits : bits_offset},
        {compression, short_word, 1, jpeg_compression},
        {photometric_interpretation, short_word, 1, grey ? black_is_zero : ycbcr},
        {fill_order, short_word, 1, from_high_bit},
        {strip_offsets, long_word, 1, jpeg_offset},
        {orientation, short_word, 1, top_left},
        {samples_per_pixel, short_word, 1, samples},
        {rows_per_strip, long_word, 1, image.height},  // there is only one strip
        {strip_byte_counts, long_word, 1, image.length},
        {x_resolution, rational, 1, resolution_offset},
        {y_resolution, rational, 1, resolution_offset + 8},
        {resolution_unit, short_word, 1, inch},
        {page_number, short_word, 2, pair(0, 1)},  // the first page of one
        {software, ascii, static_cast<std::uint32_t>(std::strlen(product.scan_software) + 1),
         grey ? bits_offset : bits_offset + color_bits_size},
        // The same file once more, by TIFF's older tags for JPEG. `jpeg_compression` doesn't need
        // them.
        {jpeg_process, short_word, 1, lossless_process},  // though the file is baseline
        {jpeg_file_offset, long_word, 1, jpeg_offset},
        {jpeg_file_length, long_word, 1, image.length},
        {ycbcr_subsampling, short_word, 2, pair(2, 2)},  // 2 by 2 pixels share a colour
        {ycbcr_positioning, short_word, 1, cosited},
    };
    out.le16(std::size(entries));
    for (const ifd_entry &entry : entries) {
        out.le16(entry.tag);
        out.le16(entry.type);
        out.le32(entry.count);
        // A single short word is written as four bytes, too. Little-endian order puts its two
        // bytes first, where TIFF readers look for them.
        out.le32(entry.value);
    }
    out.le32(0);
}

void write_header(byte_writer &out, const jpeg_page_info &image)
{
    out.text("II");
    out.le16(42);
    out.le32(directory_offset);
    write_directory(out, image);
    // The horizontal and the vertical resolution, as fractions: 300 dpi is 300 / 1.
    for (int direction = 0; direction < 2; ++direction) {
        out.le32(image.dpi);
        out.le32(1);
    }
    // A grey page has its single 8 in the directory, and its program name moves up to this place.
    if (!image.is_grey()) {
        for (int sample = 0; sample < 3; ++sample)
            out.le16(sample_bits);
    }
    // text() adds no NUL; the one that the entry for the name counts comes from the filling. On a
    // colour page the name begins at 300, which leaves 19 characters and the NUL before the JPEG
    // file.
    out.text(product.scan_software);
    out.fill(out.left());
}

bool write_file(int file, const char *jpeg_path, const jpeg_page_info &image)
{
    // The array is as long as the JPEG file's offset, so what is copied behind it lands where the
    // directory says.
    std::uint8_t header[jpeg_offset];
    byte_writer out{header};
    write_header(out, image);
    return gloss_write(file, header, sizeof header) == sizeof header &&
           file_copy_into(file, jpeg_path) == 0;
}

}  // namespace

int Net_Scan_Jpg_to_Tif(const char *jpeg_path, const char *tiff_path)
{
    jpeg_page_info image;
    // Checked before the TIFF file is created, so a file that is no scanned page leaves nothing
    // behind.
    if (GetJpegParam(jpeg_path, image) != 0) {
        dbg_printf("Net_Scan_Jpg_to_Tif: error  !!!!\n");
        return -1;
    }
    const int file = gloss_creat(tiff_path);
    if (file < 0) {
        dbg_printf("Net_Scan_Jpg_to_Tif : fopen w+  faild  !!!!\n");
        return -1;
    }
    const bool is_written = write_file(file, jpeg_path, image);
    // The file is closed whether or not the writing succeeded, and before it may be deleted.
    if (gloss_close(file) != 0 || !is_written) {
        dbg_printf("Net_Scan_Jpg_to_Tif: error  !!!!\n");
        gloss_unlink(tiff_path);
        return -1;
    }
    // The JPEG file goes only when the TIFF file is complete and closed. Until then the volume
    // must have room for both.
    gloss_unlink(jpeg_path);
    return 0;
}
