#include "common/scan/pipeline/fw_margin.h"

#include "common/scan/pipeline/chipgap.h"
#include "common/scan/pipeline/row_stage.h"
#include "common/scan/support/scanlog.h"

namespace {

template <void (*interpolate)(const std::uint8_t *, std::uint8_t *, std::uint32_t)>
void fill_gaps(const std::uint8_t *from, std::uint32_t, std::uint8_t *to, std::uint32_t to_bytes)
{
    interpolate(from, to, to_bytes);
}

row_stage margins;

}  // namespace

void fw_margin_onetime_init()
{
    row_stage_init<margins, SMSG_FWMARGIN_RDMA_DATA, SMSG_FWMARGIN_WDMA_DATA>("fwrmargin",
                                                                              "fwwmargin");
}

void fw_margin_setup(const scanvar &sv)
{
    const auto left = static_cast<std::uint32_t>(sv.scan_area_pixels.x);
    const auto width = static_cast<std::uint32_t>(sv.scan_area_pixels.width);
    scanlog_print2("%s pixels_in=%d\n", "fw_margin_setup_margins", width);
    margins.convert = sv.pic_bpp == 8 ? fill_gaps<chipgap_interpolate_row_8>
                                      : fill_gaps<chipgap_interpolate_row_16>;
    chipgap_precalculate_segment_positions(left, left + width - 1,
                                           static_cast<std::uint32_t>(sv.pic_bpp));
}

bool fw_margin_open(std::span<const std::uint8_t> channels, int buffers, std::int32_t total_rows,
                    std::uint32_t rows_per_buffer, std::uint32_t bytes_per_row)
{
    if (!row_stage_open(margins.read, channels, buffers, total_rows, bytes_per_row,
                        ICEBUF_FWMARGIN_READ) ||
        !row_stage_open(margins.write, channels, buffers, total_rows, bytes_per_row,
                        ICEBUF_FWMARGIN_WRITE))
        return false;
    for (std::uint8_t channel : channels) {
        // As PIC names the colours.
        margins.write.manager_channels[channel].dtype =
            channels.size() == 1 ? SCAN_DATA_TYPE_MONO
                                 : static_cast<scan_data_type>(SCAN_DATA_TYPE_RED + channel);
        if (ice_dma_setup_buffers(margins.write.manager, channel, buffers, rows_per_buffer,
                                  bytes_per_row) <= 0)
            return false;
        fw_write_margin_launch(channel);
    }
    return true;
}

void fw_read_margin_add_ready(std::uint8_t channel, icebuf *&buffer)
{
    ice_dma_add_ready(margins.read.manager, channel, buffer);
    row_stage_launch(margins, margins.read, channel);
}

ice_dma_mm &fw_write_margin_manager()
{
    return margins.write.manager;
}

void fw_write_margin_launch(std::uint8_t channel)
{
    row_stage_launch(margins, margins.write, channel);
}

void fw_margin_cancel()
{
    row_stage_cancel(margins);
}

void fw_margin_close()
{
    row_stage_close(margins);
}
