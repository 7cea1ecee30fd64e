#include "common/print/video/page_reader.h"

#include <algorithm>
#include <cstring>

#include "common/devices/jbig/jbig.h"
#include "kits/board/cpu.h"
#include "kits/kernel/kernel.h"

namespace {

// The decoder ends by itself on bad data. This is for one that is broken.
constexpr std::uint32_t longest_decode_ticks = 3 * TX_TICKS_PER_SECOND;

enum decoder_event : std::uint32_t { rows_decoded = 0x1, decoder_failed = 0x2 };
tx_event_flags decoder_events{.name = "video decoder"};

void note_decoder_progress(void *, std::uint32_t status)
{
    if (status & JBIG_STATUS_OUTPUT_DONE)
        tx_event_flags_set(decoder_events, rows_decoded, TX_OR);
    else if ((status & JBIG_STATUS_CORE) && (status & JBIG_STATUS_ERROR_MASK))
        tx_event_flags_set(decoder_events, decoder_failed, TX_OR);
}

bool is_jbig(const PLANED &band)
{
    return band.compression_info.comp_type == COMPTYPE_JBIG;
}

std::uint32_t rows_of(const PLANED &band)
{
    return is_jbig(band) ? band.compression_info.comp_details.jbig.Yd : band.geometry.rows;
}

bool is_printable_depth(std::uint32_t bits)
{
    return bits == 1 || bits == 2 || bits == 4;
}

// Whether the buffer holds what the record says.
bool is_whole(const PLANED &band)
{
    if (!band.big_buffer || std::int64_t{band.DataLength} > band.big_buffer->datalen)
        return false;
    if (is_jbig(band))
        return true;
    return std::uint64_t{band.geometry.rows} * band.geometry.bytes_per_row() <= band.DataLength;
}

// In place: keeps the upper two bits of each dot.
void reduce_to_2_bits(std::uint8_t *row, std::uint32_t bytes)
{
    auto reduce = [](unsigned two_dots) { return (two_dots >> 4 & 0xC) | (two_dots >> 2 & 0x3); };
    for (std::uint32_t i = 0; i < bytes / 2; ++i)
        row[i] = static_cast<std::uint8_t>(reduce(row[2 * i]) << 4 | reduce(row[2 * i + 1]));
    if (bytes % 2 != 0)
        row[bytes / 2] = static_cast<std::uint8_t>(reduce(row[bytes - 1]) << 4);
}

}  // namespace

page_reader::page_reader(const plane_node *first_band, std::uint32_t width) : band_{first_band}
{
    stored_bits_ = band_ && is_printable_depth(band_->plane.geometry.bits_per_pixel)
                       ? band_->plane.geometry.bits_per_pixel
                       : 1;
    stride_ = jbig_row_bytes(width * stored_bits_);
}

page_reader::~page_reader()
{
    if (decoder_)
        jbig_close(decoder_);
}

bool page_reader::start_decoder()
{
    if (!decoder_ && jbig_open(&decoder_, JBIG_DECODER_BLOCK) != 0)
        return false;
    const PLANED &band = band_->plane;
    const auto &header = band.compression_info.comp_details.jbig;
    tx_event_flags_set(decoder_events, 0, TX_AND);
    // An output row gets the page's stride in place of the band's own.
    return jbig_set_bih_params(decoder_, jbig_no_ctrl8, header.XD, header.Yd, header.L0,
                               header.options) == 0 &&
           jbig_set_config_word6(decoder_, stride_) == 0 &&
           jbig_add_input_buffer(decoder_, band.big_buffer->data, band.DataLength, nullptr) == 0 &&
           jbig_end_input(decoder_) == 0 &&
           jbig_start_transaction(decoder_, note_decoder_progress) == 0;
}

bool page_reader::decode_rows(std::uint8_t *to, std::uint32_t rows)
{
    cpu_maintain_cache(rows * stride_);
    std::uint32_t events = 0;
    if (jbig_add_output_buffer(decoder_, to, rows * stride_, nullptr) == 0)
        tx_event_flags_get(decoder_events, rows_decoded | decoder_failed, TX_OR, &events,
                           longest_decode_ticks);
    // A failure further down stays noted for the rows that it concerns.
    tx_event_flags_set(decoder_events, ~rows_decoded, TX_AND);
    return events & rows_decoded;
}

void page_reader::copy_rows(std::uint8_t *to, std::uint32_t rows) const
{
    const PLANED &band = band_->plane;
    const auto *from = static_cast<const std::uint8_t *>(band.big_buffer->data) +
                       std::size_t{row_in_band_} * band.geometry.bytes_per_row();
    std::uint32_t bits = std::min(band.geometry.bits_per_row, stride_ * 8);
    std::uint32_t whole_bytes = bits / 8;
    for (; rows > 0; --rows, to += stride_, from += band.geometry.bytes_per_row()) {
        std::memcpy(to, from, whole_bytes);
        std::memset(to + whole_bytes, 0, stride_ - whole_bytes);
        if (bits % 8 != 0)  // the first bits of one more byte
            to[whole_bytes] = from[whole_bytes] & (0xFF00 >> bits % 8);
    }
}

bool page_reader::begin_band()
{
    const PLANED &band = band_->plane;
    return band.geometry.bits_per_pixel == stored_bits_ && is_whole(band) &&
           (!is_jbig(band) || start_decoder());
}

bool page_reader::read_from_band(std::uint8_t *to, std::uint32_t rows)
{
    if (row_in_band_ == 0 && !begin_band())
        return false;
    if (is_jbig(band_->plane))
        return decode_rows(to, rows);
    copy_rows(to, rows);
    return true;
}

void page_reader::end_band()
{
    if (decoder_ && is_jbig(band_->plane))
        jbig_stop_transaction(decoder_);
    band_ = failed_ ? nullptr : band_->next;
    row_in_band_ = 0;
}

void page_reader::read(std::uint8_t *to, std::uint32_t rows)
{
    std::uint32_t done = 0;
    while (done < rows && band_) {
        std::uint32_t count = std::min(rows - done, rows_of(band_->plane) - row_in_band_);
        failed_ = count > 0 && !read_from_band(to + done * stride_, count);
        if (!failed_) {
            done += count;
            row_in_band_ += count;
        }
        if (failed_ || row_in_band_ == rows_of(band_->plane))
            end_band();
    }
    std::memset(to + done * stride_, 0, (rows - done) * stride_);
    if (stored_bits_ == 4) {
        for (std::uint32_t row = 0; row < done; ++row)
            reduce_to_2_bits(to + row * stride_, stride_);
    }
}
