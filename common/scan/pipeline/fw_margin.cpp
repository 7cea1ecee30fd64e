/*
 * Runs the gap filling of chipgap as a stage of the pipeline, with one row function for 8 bits and
 * one for 16. fw_margin_setup picks the function and computes the segments for the scan's margins,
 * which has to happen before rows flow; fw_margin_open then gives each channel its data type and
 * starts the stage. The segments are shared by all channels.
 */
#include "common/scan/pipeline/fw_margin.h"

#include "common/scan/pipeline/chipgap.h"
#include "common/scan/support/scanlog.h"

row_stage fw_margin{.read = {.tag = ICEBUF_FWMARGIN_READ}, .write = {.tag = ICEBUF_FWMARGIN_WRITE}};

void fw_margin_onetime_init()
{
    row_stage_init<fw_margin, SMSG_FWMARGIN_RDMA_DATA, SMSG_FWMARGIN_WDMA_DATA>("fwrmargin",
                                                                                "fwwmargin");
}

void fw_margin_setup(const scanvar &sv)
{
    const auto left = static_cast<std::uint32_t>(sv.scan_area_pixels.x);
    const auto width = static_cast<std::uint32_t>(sv.scan_area_pixels.width);
    scanlog_print2("fw_margin_setup_margins pixels_in=%d\n", width);
    fw_margin.convert = sv.pic_bpp == 8 ? chipgap_interpolate_row_8 : chipgap_interpolate_row_16;
    // The right margin is included, hence the - 1: left 100 and width 800 give 100 to 899.
    chipgap_precalculate_segment_positions(left, left + width - 1,
                                           static_cast<std::uint32_t>(sv.pic_bpp));
}

bool fw_margin_open(std::span<const std::uint8_t> channels, int buffers, std::int32_t total_rows,
                    std::uint32_t rows_per_buffer, std::uint32_t bytes_per_row)
{
    // Rows are as long after the stage as before it, because filling gaps cuts off the far end.
    if (!row_stage_open(fw_margin, channels, buffers, total_rows, bytes_per_row, bytes_per_row))
        return false;
    // The rows keep the data types that PIC gave them.
    for (std::uint8_t channel : channels)
        fw_margin.write.manager_channels[channel].dtype =
            channels.size() == 1 ? SCAN_DATA_TYPE_MONO
                                 : static_cast<scan_data_type>(SCAN_DATA_TYPE_RED + channel);
    return row_stage_start(fw_margin, buffers, rows_per_buffer);
}
