// jpeg_strip_software.cpp: the strip compressor on the software library.
#include <algorithm>

#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/imaging/jpeg/jpeg_header.h"
#include "common/imaging/jpeg/jpeg_strip_path.h"
#include "ports/libjpeg/libjpeg_port.h"

namespace {

constexpr std::uint8_t white = 0xFF;

// Rows go in through add_row(), the writer codes them into output_, and take() counts each piece
// of the file and hands it to the client. checked() stands around the writer's calls, so that a
// failure is logged once with the writer's own message.
class jpeg_sw_strip_t : public jpeg_strip_path {
public:
    explicit jpeg_sw_strip_t(jpeg_session_t &session) : session_{session} {}

    bool init(const jpeg_strip_format &format) override
    {
        format_ = format;
        line_.reset(jpeg_calloc_aligned(nullptr, format.row_bytes()));
        return line_ != nullptr;
    }

    bool start_page() override
    {
        // Otherwise the height of a page that ended early would be patched into the next page's
        // header.
        patched_height_ = 0;
        return checked(
            writer_.start({format_.image_width, format_.image_height, format_.bytes_per_pixel,
                           std::min(format_.quality, jpeg_best_quality)},
                          output_));
    }

    bool add_row(byte_span pixels) override
    {
        return checked(write_row(pixels) &&
                       (writer_.rows_written() < format_.image_height || writer_.finish()));
    }

    // The header leaves with the first piece, so it can be changed only while nothing has been
    // counted.
    bool can_end_early() const override { return session_.bytes_generated == 0; }

    bool end_early() override
    {
        // Taken before the white rows below raise the count, and before finish() can bring the
        // first piece to take(), which needs it.
        patched_height_ = writer_.rows_written();
        // The last MCU row is filled up with white: with MCUs 16 high, 100 rows become 112, or 105
        // if the image has just 105.
        const int rows =
            std::min(jpeg_round_up(patched_height_, writer_.mcu_height()), format_.image_height);
        bool is_well = true;
        while (is_well && writer_.rows_written() < rows)
            is_well = write_row({});
        return checked(is_well && writer_.finish());
    }

private:
    bool write_row(byte_span pixels)
    {
        if (std::ssize(pixels) == format_.row_bytes())
            return writer_.write_row(pixels.data());
        // An empty span gives a row that is all white.
        std::fill(std::ranges::copy(pixels, line_.get()).out, line_.get() + format_.row_bytes(),
                  white);
        return writer_.write_row(line_.get());
    }

    void take(std::span<std::uint8_t> coded, bool is_last)
    {
        JPEG_INFO("jpeg.compress.strip: %s enter\n", __func__);
        // Read before the addition below. start_page() doesn't reset the count, so it has to be 0
        // already when a page begins.
        const bool is_first = session_.bytes_generated == 0;
        session_.bytes_generated += static_cast<int>(coded.size());
        if (is_first) {
            // This comes before the cut, while `coded` still begins with the file's first byte.
            if (patched_height_ > 0)
                jpeg_patch_height(coded, patched_height_);
            coded = coded.subspan(jpeg_jfif_header_size);  // the library's; the client has ours
        }
        hand_out(coded, is_last);
    }

    bool checked(bool is_well) const
    {
        if (!is_well)
            JPEG_ERROR("JPEG ERROR!!!!!\n%s\n", writer_.message());
        return is_well;
    }

    jpeg_session_t &session_;
    jpeg_strip_format format_{};
    int patched_height_ = 0;  // of a page that ends early
    mem_owner<std::uint8_t> line_;
    std::array<std::uint8_t, 32768> output_;
    // The writer gets the same buffer back each time, so the client must be done with a piece when
    // its hook returns.
    libjpeg_writer writer_{[this](std::span<std::uint8_t> coded, bool is_last) {
        take(coded, is_last);
        return std::span<std::uint8_t>{output_};
    }};
};

}  // namespace

jpeg_strip_path *jpeg_sw_strip_compress_open(jpeg_session_t &session)
{
    return new (mem_system) jpeg_sw_strip_t{session};
}
