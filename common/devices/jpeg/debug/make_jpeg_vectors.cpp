// make_jpeg_vectors.cpp: a tool of the build. It writes the self-test's picture, the file that the
// codec must make of it, and the pixels that it must decode from that, as C++ arrays.
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <vector>

#include <jpeglib.h>

namespace {

using bytes = std::vector<unsigned char>;

constexpr int side = 64, planes = 3, quality = 90;
constexpr int row_bytes = side * planes;

// Ramps, with enough noise for the file to reach the third output buffer.
bytes make_picture()
{
    bytes pixels;
    unsigned noise = 1;
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            for (int level : {2 * x, 2 * y, 2 * side - x - y}) {
                // A linear congruential generator that relies on unsigned wrap-around. The fixed
                // start makes each build write the same picture.
                noise = noise * 1664525 + 1013904223;
                // The sum always fits a byte: the highest level is 128, in the third plane of the
                // first pixel, and 128 + 99 is 227.
                pixels.push_back(static_cast<unsigned char>(level + (noise >> 24) % 100));
            }
        }
    }
    return pixels;
}

bytes encode(bytes pixels, jpeg_error_mgr &errors)
{
    jpeg_compress_struct coder{.err = &errors};
    unsigned char *file = nullptr;
    unsigned long size = 0;
    jpeg_create_compress(&coder);
    jpeg_mem_dest(&coder, &file, &size);
    coder.image_width = coder.image_height = side;
    coder.input_components = planes;
    coder.in_color_space = JCS_RGB;
    jpeg_set_defaults(&coder);
    jpeg_set_quality(&coder, quality, TRUE);
    // This has to follow jpeg_set_defaults(), which turns the header on for a colour image.
    coder.write_JFIF_header = FALSE;
    jpeg_start_compress(&coder, TRUE);
    for (JSAMPROW row = pixels.data(); coder.next_scanline < side; row += row_bytes)
        jpeg_write_scanlines(&coder, &row, 1);
    // libjpeg allocates the buffer and may move it as it grows, so `file` and `size` hold their
    // final values only after this call. The caller frees it.
    jpeg_finish_compress(&coder);
    jpeg_destroy_compress(&coder);
    bytes result(file, file + size);
    std::free(file);
    return result;
}

bytes decode(const bytes &file, jpeg_error_mgr &errors)
{
    jpeg_decompress_struct coder{.err = &errors};
    jpeg_create_decompress(&coder);
    jpeg_mem_src(&coder, file.data(), file.size());
    jpeg_read_header(&coder, TRUE);
    jpeg_start_decompress(&coder);
    // Three planes without a JFIF marker are taken for YCbCr by their component ids, and come out
    // as RGB, so 3 bytes a pixel are enough.
    bytes pixels(side * row_bytes);
    for (JSAMPROW row = pixels.data(); coder.output_scanline < side; row += row_bytes)
        jpeg_read_scanlines(&coder, &row, 1);
    jpeg_destroy_decompress(&coder);
    return pixels;
}

void write_array(std::ostream &out, const char *name, const bytes &values)
{
    out << "constexpr std::uint8_t " << name << "[] = {";
    // As an int each value is printed as a number, not as a character.
    for (int value : values)
        out << value << ',';
    out << "};\n";
}

}  // namespace

int main(int argc, char **argv)
{
    if (argc != 2)
        return EXIT_FAILURE;
    // The standard handler ends the program on a fatal error, so the libjpeg calls above need no
    // checks.
    jpeg_error_mgr errors;
    jpeg_std_error(&errors);
    const bytes picture = make_picture(), file = encode(picture, errors);
    std::ofstream out{argv[1]};
    out << "constexpr int side = " << side << ", planes = " << planes << ", quality = " << quality
        << ";\n";
    write_array(out, "source_image", picture);
    write_array(out, "jpeg_image", file);
    write_array(out, "decoded_image", decode(file, errors));
    // A file that couldn't be opened fails here too, since the stream keeps its error state.
    return out.flush() ? EXIT_SUCCESS : EXIT_FAILURE;
}
