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

constexpr std::uint32_t directory_offset = 8, resolution_offset = 278, bits_offset = 294,
                        jpeg_offset = 320;
constexpr std::uint32_t color_bits_size = 6;

enum field_type : std::uint16_t { ascii = 2, short_word = 3, long_word = 4, rational = 5 };

struct ifd_entry {
    std::uint16_t tag;
    field_type type;
    std::uint32_t count;
    std::uint32_t value;  // or its offset
};

// Two short words in the place of a long one.
constexpr std::uint32_t pair(std::uint32_t first, std::uint32_t second)
{
    return second << 16 | first;
}

void write_directory(byte_writer &out, const jpeg_page_info &image)
{
    constexpr std::uint32_t page_of_document = 2, jpeg_compression = 7, black_is_zero = 1,
                            ycbcr = 6, from_high_bit = 1, top_left = 1, inch = 2,
                            lossless_process = 14, cosited = 2;
    const bool grey = image.is_grey();
    const std::uint32_t samples = grey ? 1 : 3;
    const ifd_entry entries[] = {
        {254, long_word, 1, page_of_document},
        {256, long_word, 1, image.width},
        {257, long_word, 1, image.height},
        {258, short_word, samples, grey ? 8 : bits_offset},
        {259, short_word, 1, jpeg_compression},
        {262, short_word, 1, grey ? black_is_zero : ycbcr},
        {266, short_word, 1, from_high_bit},
        {273, long_word, 1, jpeg_offset},
        {274, short_word, 1, top_left},
        {277, short_word, 1, samples},
        {278, long_word, 1, image.height},  // rows of the only strip
        {279, long_word, 1, image.length},
        {282, rational, 1, resolution_offset},
        {283, rational, 1, resolution_offset + 8},
        {296, short_word, 1, inch},
        {297, short_word, 2, pair(0, 1)},  // the first page of one
        {305, ascii, static_cast<std::uint32_t>(std::strlen(product.scan_software) + 1),
         grey ? bits_offset : bits_offset + color_bits_size},
        // The same file once more, by TIFF's older tags for JPEG.
        {512, short_word, 1, lossless_process},
        {513, long_word, 1, jpeg_offset},
        {514, long_word, 1, image.length},
        {530, short_word, 2, pair(2, 2)},  // pixels that share a colour, across and down
        {531, short_word, 1, cosited},
    };
    out.le16(std::size(entries));
    for (const ifd_entry &entry : entries) {
        out.le16(entry.tag);
        out.le16(entry.type);
        out.le32(entry.count);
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
    for (int direction = 0; direction < 2; ++direction) {
        out.le32(image.dpi);
        out.le32(1);
    }
    for (int sample = 0; sample < 3 && !image.is_grey(); ++sample)
        out.le16(8);
    out.text(product.scan_software);
    out.fill(out.left());
}

bool write_file(int file, const char *jpeg_path, const jpeg_page_info &image)
{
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
    if (gloss_close(file) != 0 || !is_written) {
        dbg_printf("Net_Scan_Jpg_to_Tif: error  !!!!\n");
        gloss_unlink(tiff_path);
        return -1;
    }
    gloss_unlink(jpeg_path);
    return 0;
}
