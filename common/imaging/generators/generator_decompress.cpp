// generator_decompress.cpp: the generator that decodes JBIG into bands of 256 rows.
//
// A coded image that is as tall as its page may be cut into several bands, anywhere. Any other is
// one band.
//
// No job of this product passes the generator: only its tests use it.
#include <algorithm>

#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"
#include "common/imaging/generators/jbig_user.h"

namespace {

constexpr generator_identity identity{.module = GEN_DECOMPRESS_ID,
                                      .resource = resource_decompress,
                                      .log_prefix = "GEN_DECOMPRESS",
                                      .queue_name = "gen_decompress",
                                      .queue_depth = 10,
                                      .thread_name = "gen_decompress_jbig",
                                      .task_name = "gen_decompress_task",
                                      .stack_size = 3096};

constexpr std::uint32_t band_rows = 256;
constexpr std::uint32_t widest_row_bits = 65536;

class decompress_generator final : public generator {
public:
    decompress_generator() : generator{identity} {}

private:
    void begin_page() override;
    bool transform(band_owner band) override;
    bool end_plane() override;
    void release_page() override { stop_decoding(); }
    void trace_completion(const MESSAGE &message) const override;

    bool start_image(const PLANED &plane);
    bool decode(const PLANED &plane, bool ends_image);
    bool add_container();
    bool send_container(const PLANED &plane);
    void stop_decoding();

    jbig_user<decompress_generator> jbig_;
    // The codec block decodes the page's first plane, the decoder block the others.
    unsigned planes_ended_ = 0;
    std::uint32_t plane_rows_left_ = 0;

    // The coded image that the block works on.
    std::uint32_t row_bits_ = 0;
    std::uint32_t image_rows_left_ = 0;  // 0 between images
    buffer_owner container_;             // the band that the block is filling
    strip container_rows_;
};

void decompress_generator::begin_page()
{
    planes_ended_ = 0;
    plane_rows_left_ = page().RASTER_Y;
}

bool decompress_generator::transform(band_owner band)
{
    const PLANED &plane = band->plane;
    if (plane.compression_info.comp_type != COMPTYPE_JBIG)
        return send(std::move(band));
    if (plane_rows_left_ == 0)
        return true;  // what follows the last row
    if (image_rows_left_ == 0 && !start_image(plane))
        return false;

    bool ends_image =
        plane.LastData || plane.compression_info.comp_details.jbig.Yd < page().RASTER_Y;
    if (plane.DataLength == 0 && !ends_image)
        return true;
    bool is_decoded = decode(plane, ends_image);
    // The block must let go of the band before that is freed.
    if (!is_decoded || image_rows_left_ == 0)
        jbig_stop_transaction(jbig_.handle());
    return is_decoded;
}

// An image that still lacks rows was cut short.
bool decompress_generator::end_plane()
{
    bool is_whole = image_rows_left_ == 0;
    stop_decoding();
    ++planes_ended_;
    plane_rows_left_ = page().RASTER_Y;
    return is_whole;
}

void decompress_generator::stop_decoding()
{
    jbig_.close();
    container_.reset();
    image_rows_left_ = 0;
}

void decompress_generator::trace_completion(const MESSAGE &message) const
{
    if (message.msgType == MSG_JOBABORT)
        GEN_TRACE("JBIG DECODE:job abort done\n");
    else if (message.msgType == MSG_CANCELJOB)
        GEN_TRACE("JBIG DECODE:job cancel done\n");
}

bool decompress_generator::start_image(const PLANED &plane)
{
    const auto &header = plane.compression_info.comp_details.jbig;
    if (header.XD == 0 || header.XD > widest_row_bits || header.Yd == 0)
        return false;
    if (!jbig_.handle() &&
        !jbig_.open(planes_ended_ == 0 ? JBIG_CODEC_BLOCK : JBIG_DECODER_BLOCK)) {
        GEN_ERROR("JBIG: DECOMPRESSION FAILED TO GET HANDLE\n");
        return false;
    }
    GEN_TRACE("JBIG DECODE:start transaction for current page\n");
    row_bits_ = header.XD;
    image_rows_left_ = std::min(header.Yd, plane_rows_left_);
    jbig_set_bih_params(jbig_.handle(), jbig_no_ctrl8, header.XD, header.Yd, header.L0,
                        header.options);
    jbig_.start();
    return true;
}

// Runs until the image is whole, or the block has read a band that doesn't end the image.
bool decompress_generator::decode(const PLANED &plane, bool ends_image)
{
    jbig_handle_t *handle = jbig_.handle();
    if (plane.DataLength != 0 &&
        jbig_add_input_buffer(handle, plane.big_buffer->data, plane.DataLength, nullptr) != 0)
        return false;
    if (ends_image && jbig_end_input(handle) != 0)
        return false;

    while (image_rows_left_ != 0) {
        if (!container_ && !add_container())
            return false;
        std::uint32_t progress = jbig_.wait_for(jbig_any_progress);
        if ((progress & jbig_output_done) && !send_container(plane))
            return false;
        if ((progress & jbig_core_failed) && image_rows_left_ != 0)
            return false;
        if ((progress & jbig_input_done) && !ends_image)
            break;
    }
    return true;
}

bool decompress_generator::add_container()
{
    strip &rows = container_rows_;
    rows = {.row_bytes = jbig_row_bytes(row_bits_), .rows = std::min(band_rows, image_rows_left_)};
    container_ = make_dma_buffer(rows.size());
    return container_ &&
           jbig_add_output_buffer(jbig_.handle(), container_->data, rows.size(), nullptr) == 0;
}

bool decompress_generator::send_container(const PLANED &plane)
{
    image_rows_left_ -= container_rows_.rows;
    plane_rows_left_ -= container_rows_.rows;
    container_rows_.is_last = plane_rows_left_ == 0 || (image_rows_left_ == 0 && plane.LastData);
    return send(make_band(std::move(container_), container_rows_, row_bits_,
                          std::max<std::uint32_t>(plane.geometry.bits_per_pixel, 1),
                          color_of(plane.BlockDataType)));
}

}  // namespace

int gen_decompress_init()
{
    start_generator<decompress_generator>();
    return 0;
}
