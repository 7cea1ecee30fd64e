/*
 * Decodes a JPEG image from a data block with libjpeg and passes it on as rows of 8-bit gray.
 * read_rows() starts a decoder, which checks the size against the announced one, then pulls row
 * after row and gives each to the caller's function. The decoder feeds libjpeg through its own
 * source callbacks, and turns libjpeg's errors into XL errors and a jump back to the step that was
 * running.
 */
#include "interpreter/languages/pclxl/jpeg.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>

#include "interpreter/host/cancel.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/jpeg_memory.h"
#include "interpreter/runtime/debug/dbg.h"

// After <cstdio> and <jpeglib.h>, on which it depends.
#include <jerror.h>

namespace {

// Each scan of a progressive image passes over all of it, and may take only a few bytes.
constexpr int most_scans = 100;

class decoder {
public:
    explicit decoder(XLdataBlock &data) : data(data)
    {
        jpeg.client_data = this;
        jpeg.err = jpeg_std_error(&errors);
        errors.error_exit = fail;
        errors.emit_message = warn;
    }
    // jpeg holds pointers into this very object, which a copy would still share.
    decoder(const decoder &) = delete;

    // Also runs after a failed start. As jpeg begins zeroed, there is nothing to destroy if its
    // creation never got far.
    ~decoder()
    {
        memory.uninstall(jpeg);
        jpeg_destroy_decompress(&jpeg);
    }

    bool start(int width, int height)
    {
        if (!guarded([&] { read_header(); }) ||
            !XLcheck(int(jpeg.image_width) == width && int(jpeg.image_height) == height,
                     XLerror::JPEGInternalError))
            return false;
        // Has to be set between reading the header and starting. It makes a row one byte for each
        // pixel, which is the size allocated for line.
        jpeg.out_color_space = JCS_GRAYSCALE;
        return guarded([&] {
            jpeg_start_decompress(&jpeg);
            line = jpeg.mem->alloc_sarray(j_common_ptr(&jpeg), JPOOL_IMAGE, width, 1);
        });
    }

    // Empty after a failure.
    byte_span read_row()
    {
        if (!guarded([&] { jpeg_read_scanlines(&jpeg, line, 1); }))
            return {};
        // Points into a buffer that the next call overwrites.
        return {line[0], jpeg.output_width};
    }

    bool lacks_end_marker() const { return data_has_ended; }

private:
    // libjpeg's errors return here by longjmp(), so a step must not own objects with destructors.
    bool guarded(auto step)
    {
        // Set anew for each step, since a jump is valid only while the function that called
        // setjmp() is still running.
        if (setjmp(recovery) != 0)
            return false;
        step();
        return true;
    }

    void read_header()
    {
        // Clears the struct except for err and client_data, so the memory, source and progress
        // hooks must be put in afterwards.
        jpeg_create_decompress(&jpeg);
        memory.install(jpeg);
        jpeg.src = &XLjpegSource;
        jpeg.progress = &progress;
        jpeg_read_header(&jpeg, TRUE);
    }

    template <class Object>
    static decoder &of(Object *object)
    {
        return *static_cast<decoder *>(object->client_data);
    }

    [[noreturn]] static void fail(j_common_ptr object)
    {
        decoder &self = of(object);
        // An error that was already reported is kept. Otherwise, running out of data is told apart
        // from data that is bad.
        if (object->err->msg_code == JERR_OUT_OF_MEMORY)
            XLreportError(XLerror::JPEGInsufficientMemory);
        else if (!XLfailed())
            XLreportError(self.data_has_ended ? XLerror::JPEGMissingData
                                              : XLerror::JPEGInternalError);
        std::longjmp(self.recovery, 1);
    }

    // When the data has run out, libjpeg only warns, and fills the rest of the image with gray.
    static void warn(j_common_ptr object, int level)
    {
        // Negative levels are warnings, others are trace messages. Warnings about damaged data are
        // let through as long as the data lasts.
        if (level < 0 && of(object).data_has_ended)
            fail(object);
    }

    // Called by libjpeg during long work too, such as jpeg_start_decompress() reading all scans of
    // a progressive image. A cancelled job jumps back without reporting an error.
    static void watch(j_common_ptr object)
    {
        if (of(object).jpeg.input_scan_number > most_scans)
            fail(object);
        if (hostYieldAndCheckCancel())
            std::longjmp(of(object).recovery, 1);
    }

    static boolean XLjpegFillInput(j_decompress_ptr object)
    {
        // Static, because libjpeg reads it after this function has returned. If just the end
        // marker was missing, the image still decodes; if more was, libjpeg warns and warn()
        // fails.
        static constexpr std::uint8_t end_marker[] = {0xff, JPEG_EOI};
        decoder &self = of(object);
        byte_span bytes = self.data.take(self.data.left());
        if (bytes.empty()) {
            self.data_has_ended = true;
            bytes = end_marker;
        }
        self.XLjpegSource.next_input_byte = bytes.data();
        self.XLjpegSource.bytes_in_buffer = bytes.size();
        return TRUE;
    }

    static void XLjpegSkipInput(j_decompress_ptr object, long count)
    {
        decoder &self = of(object);
        // A skip may reach past the buffer: with 200 bytes in it and a count of 500, the other 300
        // are skipped in the data block. Negative counts do nothing.
        std::size_t wanted = std::max(count, 0L);
        std::size_t in_buffer = std::min(wanted, self.XLjpegSource.bytes_in_buffer);
        self.XLjpegSource.next_input_byte += in_buffer;
        self.XLjpegSource.bytes_in_buffer -= in_buffer;
        self.data.skip(wanted - in_buffer);
    }

    XLdataBlock &data;
    bool data_has_ended = false;
    std::jmp_buf recovery;
    JSAMPARRAY line = nullptr;

    jpeg_decompress_struct jpeg{};
    jpeg_error_mgr errors{};
    XLjpegMemory memory;
    jpeg_progress_mgr progress{.progress_monitor = watch};
    // The buffer starts out empty, so the first read calls XLjpegFillInput().
    jpeg_source_mgr XLjpegSource{.init_source = [](j_decompress_ptr) {},
                                 .fill_input_buffer = XLjpegFillInput,
                                 .skip_input_data = XLjpegSkipInput,
                                 .resync_to_restart = jpeg_resync_to_restart,
                                 .term_source = [](j_decompress_ptr) {}};
};

void read_rows(XLdataBlock &data, int width, int height, XLrowTaker take, const char *caller)
{
    decoder jpeg(data);
    if (!jpeg.start(width, height))
        return;
    for (int y = 0; y < height; ++y) {
        byte_span row = jpeg.read_row();
        // An empty row means an error or a cancelled job. XLfailed() also catches an error that
        // take() caused with the row before.
        if (row.empty() || XLfailed())
            return;
        take(row);
    }
    if (jpeg.lacks_end_marker())
        DBGwarn(DBG, "%s: did not find EOI marker\n", caller);
}

}  // namespace

void XLReadJPEGImage(XLdataBlock &data, int width, int height, XLrowTaker take)
{
    read_rows(data, width, height, take, "XLReadJPEGImage");
}

void XLReadJPEGPattern(XLdataBlock &data, int width, int height, XLrowTaker take)
{
    read_rows(data, width, height, take, "XLReadJPEGPattern");
}
