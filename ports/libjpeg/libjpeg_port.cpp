/*
 * Writes JPEG files row by row through a sink and turns finished files, with the library's errors
 * handed back as false or an empty vector. Calls that may fail go through libjpeg_trap::run(): an
 * error reaches fail(), which keeps the message and jumps back there. The writer is its own
 * destination manager, so the library itself asks for buffers through the callbacks set in the
 * constructor. An image goes through start(), write_marker(), write_row() and finish(), and the
 * same object can then start another.
 */
#include "ports/libjpeg/libjpeg_port.h"

#include <jerror.h>
#include <turbojpeg.h>

libjpeg_trap::libjpeg_trap()
{
    // Fills in all handlers, so it must come before the two that are replaced below.
    jpeg_std_error(this);
    error_exit = [](j_common_ptr coder) {
        char reason[JMSG_LENGTH_MAX];
        coder->err->format_message(coder, reason);
        static_cast<libjpeg_trap *>(coder->err)->fail(reason);
    };
    emit_message = [](j_common_ptr coder, int) {
        const int code = coder->err->msg_code;
        if (code == JWRN_HIT_MARKER || code == JWRN_MUST_RESYNC || code == JWRN_HUFF_BAD_CODE)
            coder->err->error_exit(coder);
    };
}

void libjpeg_trap::fail(const char *reason)
{
    // Copies the text, which may lie in the frame of error_exit that the jump abandons.
    std::snprintf(message_, sizeof message_, "%s", reason);
    std::longjmp(way_out_, 1);
}

libjpeg_reader::libjpeg_reader() : jpeg_decompress_struct{}
{
    err = &trap;
    trap.run([this] { jpeg_create_decompress(this); });
}

libjpeg_writer::libjpeg_writer(sink output) : jpeg_destination_mgr{}, output_{std::move(output)}
{
    init_destination = [](j_compress_ptr) {};
    // The library calls this only when the buffer is full, so all of it goes out.
    empty_output_buffer = [](j_compress_ptr coder) -> boolean {
        auto &self = *static_cast<libjpeg_writer *>(coder->dest);
        self.use_buffer(self.output_(self.buffer_, false));
        return TRUE;
    };
    term_destination = [](j_compress_ptr coder) {
        auto &self = *static_cast<libjpeg_writer *>(coder->dest);
        // Of a buffer of 4096 bytes with 1000 free, the first 3096 go out.
        self.output_(self.buffer_.first(self.buffer_.size() - self.free_in_buffer), true);
    };
    // The library reports errors through err even while it creates the coder. Creating clears
    // dest, which is therefore set last.
    coder_.err = &trap_;
    trap_.run([this] { jpeg_create_compress(&coder_); });
    coder_.dest = this;
}

void libjpeg_writer::use_buffer(std::span<std::uint8_t> buffer)
{
    if (buffer.empty())
        trap_.fail("No room for the output");
    buffer_ = buffer;
    next_output_byte = buffer.data();
    free_in_buffer = buffer.size();
}

bool libjpeg_writer::start(const format &image, std::span<std::uint8_t> buffer)
{
    return trap_.run([&] {
        jpeg_abort_compress(&coder_);
        use_buffer(buffer);
        coder_.image_width = image.width;
        coder_.image_height = image.height;
        coder_.input_components = image.planes;
        coder_.in_color_space = image.planes == 1 ? JCS_GRAYSCALE : JCS_RGB;
        // Chooses by the colour space set above and resets the density, so it stands between the
        // two.
        jpeg_set_defaults(&coder_);
        if (image.x_density > 0 && image.y_density > 0) {
            coder_.density_unit = 1;  // dots per inch
            coder_.X_density = static_cast<UINT16>(image.x_density);
            coder_.Y_density = static_cast<UINT16>(image.y_density);
        }
        jpeg_set_quality(&coder_, image.quality, TRUE);
        jpeg_start_compress(&coder_, TRUE);
    });
}

bool libjpeg_writer::write_marker(int marker, byte_span data)
{
    return trap_.run([&] {
        jpeg_write_marker(&coder_, marker, data.data(), static_cast<unsigned>(data.size()));
    });
}

bool libjpeg_writer::write_row(const std::uint8_t *pixels)
{
    auto row = const_cast<JSAMPROW>(pixels);  // the library only reads it
    return trap_.run([&] { jpeg_write_scanlines(&coder_, &row, 1); });
}

bool libjpeg_writer::finish()
{
    // The library refuses to finish while rows are missing. If 3000 were announced and 1600
    // written, the height becomes 1600.
    coder_.image_height = coder_.next_scanline;
    return trap_.run([this] { jpeg_finish_compress(&coder_); });
}

std::vector<std::uint8_t> libjpeg_turn_clockwise(byte_span file)
{
    tjhandle library = tjInitTransform();
    if (!library)
        return {};
    tjtransform turn{.op = TJXOP_ROT90, .options = TJXOPT_TRIM | TJXOPT_COPYNONE};
    // A null pointer makes the library allocate the output, hence tjFree().
    unsigned char *turned = nullptr;
    unsigned long size = 0;
    std::vector<std::uint8_t> result;
    if (tjTransform(library, file.data(), file.size(), 1, &turned, &size, &turn,
                    TJFLAG_LIMITSCANS | TJFLAG_STOPONWARNING) == 0)
        result.assign(turned, turned + size);
    tjFree(turned);
    tjDestroy(library);
    return result;
}
