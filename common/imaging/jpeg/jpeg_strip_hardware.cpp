// jpeg_strip_hardware.cpp: the strip compressor on the codec. Rows collect in a staging buffer, and
// the codec takes them when it is full. The output stays in its buffer until that is full or the
// page ends.
#include <algorithm>
#include <utility>

#include "common/base/memory/mlimiter.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/jpeg_encoder.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/imaging/jpeg/jpeg_header.h"
#include "common/imaging/jpeg/jpeg_strip_path.h"

namespace {

constexpr int staging_size = 512 * KiB;
constexpr int output_size = 16 * KiB;  // the client gets it each time it is full
constexpr int fallback_quality = 75;
constexpr int packing = 1;  // which the driver only keeps
constexpr std::uint8_t white = 0xFF;

// The rows of one pass: whole MCU rows.
int compress_height(const jpeg_strip_format &format, int row_bytes, int mcu)
{
    const int wanted = jpeg_round_up(format.strip_height, mcu);
    if (std::int64_t{wanted} * row_bytes >= staging_size) {
        JPEG_NOTE("%s() strip of %d rows\n", __func__, wanted);
        return wanted;
    }
    if (int fitting = staging_size / row_bytes / mcu * mcu; fitting < format.image_height) {
        JPEG_NOTE("%s() new compress_height=%d\n", __func__, fitting);
        return fitting;
    }
    // The page's whole MCU rows. What is left below them makes a second pass.
    const int whole_rows = std::max(format.image_height / mcu, 1) * mcu;
    JPEG_NOTE("%s() new compress_height=%d\n", __func__, whole_rows);
    return whole_rows;
}

mem_owner<std::uint8_t> jpeg_strip_alloc_buffer(std::int64_t size)
{
    mem_owner<std::uint8_t> buffer;
    if (size < mem_get_total_size())
        buffer.reset(jpeg_calloc_aligned(nullptr, static_cast<std::uint32_t>(size)));
    if (!buffer)
        JPEG_ERROR("jpeg.compress.strip: %s() insufficient memory for %d\n", __func__,
                   static_cast<int>(size));
    return buffer;
}

class jpeg_hw_strip_t : public jpeg_strip_path {
public:
    explicit jpeg_hw_strip_t(jpeg_session_t &session) : session_{session}
    {
        jpeg_acquire_codec(&session_);
        jpeg_lock_session(&session_);
        session_.data_out = [this](const void *coded, std::uint32_t length) {
            take(coded, length, false);
        };
        session_.done = [this](const void *coded, std::uint32_t length) {
            take(coded, length, true);
        };
    }
    ~jpeg_hw_strip_t() override
    {
        drop_chains();
        jpeg_unlock_session(&session_);
        jpeg_release_codec(&session_);
    }

    bool init(const jpeg_strip_format &format) override;
    bool start_page() override;
    bool add_row(byte_span pixels) override;
    bool can_end_early() const override { return !is_started_; }
    bool end_early() override;

private:
    jpeg_strip_desc_t &strip() { return *session_.setup.strip; }
    void drop_chains();
    void take(const void *coded, std::uint32_t length, bool is_last);
    bool jpeg_hw_strip_flush(bool is_last);

    jpeg_session_t &session_;
    jpeg_strip_format format_{};
    int mcu_ = 0;
    int row_bytes_ = 0;  // in whole MCUs
    int compress_height_ = 0;
    mem_owner<std::uint8_t> staging_, output_;

    int height_ = 0;  // of this page
    int rows_received_ = 0;
    int current_row_ = 0;  // in the staging buffer
    bool is_started_ = false;
    bool has_marker_ = false;  // the codec has given its start marker
};

// Detaching the session stops the engines, which read the chains.
void jpeg_hw_strip_t::drop_chains()
{
    jpeg_detach_session(&session_);
    if (session_.setup.strip) {
        jpeg_free_chain(strip().src);
        jpeg_free_chain(strip().dst);
    }
}

bool jpeg_hw_strip_t::init(const jpeg_strip_format &format)
{
    drop_chains();
    format_ = format;
    const int planes = format.bytes_per_pixel;
    mcu_ = planes == 1 ? jpeg_block_side : 2 * jpeg_block_side;
    const int width = jpeg_round_up(format.image_width, mcu_);
    row_bytes_ = width * planes;
    compress_height_ = compress_height(format, row_bytes_, mcu_);
    JPEG_NOTE("total_bytes= %d \n", output_size);
    output_ = jpeg_strip_alloc_buffer(output_size);
    staging_ = jpeg_strip_alloc_buffer(std::int64_t{row_bytes_} * compress_height_);
    if (!output_ || !staging_)
        return false;

    jpeg_set_image_format(&session_, format.image_width, compress_height_, mcu_, mcu_, planes,
                          packing,
                          format.quality <= jpeg_best_quality ? format.quality : fallback_quality);
    if (!jpeg_set_session_strip(&session_,
                                jpeg_create_strip(width, planes, compress_height_, staging_.get(),
                                                  row_bytes_ * compress_height_, output_.get(),
                                                  output_size))) {
        JPEG_ERROR("jpeg.compress.strip: %s() failed strip creation!? bailing..\n", __func__);
        return false;
    }
    jpeg_set_session_limit(&session_, JPEG_SESS_MAX_LINES_PER_STRIP, compress_height_);
    return jpeg_is_fit_for_encoding(session_, "jpeg.compress.strip") &&
           jpegdrvr_open_hw_encoder(session_) == 0 && init_encoder_io(session_, strip());
}

// Drops the codec's start marker: the JFIF header, which the client has by now, begins with one.
void jpeg_hw_strip_t::take(const void *coded, std::uint32_t length, bool is_last)
{
    byte_span piece{static_cast<const std::uint8_t *>(coded), length};
    if (!has_marker_)
        piece = piece.subspan(jpeg_marker_size);
    has_marker_ = true;
    hand_out(piece, is_last);
}

bool jpeg_hw_strip_t::start_page()
{
    height_ = format_.image_height;
    rows_received_ = current_row_ = 0;
    is_started_ = has_marker_ = false;
    return true;
}

bool jpeg_hw_strip_t::add_row(byte_span pixels)
{
    // A full buffer waits for the next row, so that a page always ends with rows in hand.
    if (current_row_ == compress_height_ && !jpeg_hw_strip_flush(false))
        return false;
    std::uint8_t *row = staging_.get() + current_row_++ * row_bytes_;
    std::fill(std::ranges::copy(pixels, row).out, row + row_bytes_, white);
    return ++rows_received_ < height_ || jpeg_hw_strip_flush(true);
}

bool jpeg_hw_strip_t::end_early()
{
    height_ = rows_received_;
    return jpeg_hw_strip_flush(true);
}

// Returns when the codec has read the staged rows, and after the last ones, written the file.
bool jpeg_hw_strip_t::jpeg_hw_strip_flush(bool is_last)
{
    if (is_last)
        JPEG_INFO("jpeg.compress.strip: %s:update the source data for the last compression,"
                  "compress_current_row=%d,compress_height=%d\n",
                  __func__, current_row_, compress_height_);
    const int rows = jpeg_round_up(current_row_, mcu_);
    std::fill(staging_.get() + current_row_ * row_bytes_, staging_.get() + rows * row_bytes_,
              white);
    cpu_dcache_clean_range(staging_.get(), rows * row_bytes_);
    jpeg_arm_chain(strip().src.dma_desc, is_last ? rows / mcu_ : 0);
    current_row_ = 0;

    bool is_running;
    if (std::exchange(is_started_, true)) {
        is_running = trigger_incoming(session_, strip().src.dma_desc);
    } else {
        jpeg_arm_chain(strip().dst.dma_desc);
        strip().lines = std::min(compress_height_, height_);
        jpeg_set_session_int(&session_, JPEG_SESS_IMG_HEIGHT, height_);
        is_running = jpeg_encoder_start(session_);
    }
    const int result = is_running ? jpeg_hw_strip_get_encoder_data(session_, is_last) : 0;
    JPEG_INFO("jpeg.compress.strip: %s:ret_value=%d from jpeg HW strip compression\n", __func__,
              result);
    return result & (is_last ? jpeg_strip_eoi : jpeg_strip_input_done);
}

}  // namespace

jpeg_strip_path *jpeg_hw_strip_compress_open(jpeg_session_t &session)
{
    return new (mem_system) jpeg_hw_strip_t{session};
}
