#include "common/scan/test_input/icefile_input.h"

#include <algorithm>
#include <utility>

#include "common/devices/cpu/cpu_support.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"
#include "kits/kernel/kernel.h"

namespace {

// How many of the page's rows have had a buffer so far. Lines of any others would halt the scanner.
std::uint32_t rows_with_buffers()
{
    constexpr std::uint32_t no_channel = UINT32_MAX;
    std::uint32_t fewest = no_channel;
    for (const ice_dma_channel &channel : pic_wdma_get_manager().channels) {
        const auto rows = static_cast<std::uint32_t>(channel.running_rows + channel.completed_rows);
        if (channel.is_open)
            fewest = std::min(fewest, rows);
    }
    return fewest == no_channel ? 0 : fewest;
}

void start_test_input()
{
    icetest_setup();
    cisx_set_cbiout_pace();
    icetest_set_input_type(icetest_usual_input);
    icetest_enable_path(true);
    icetest_idma_enable();
}

void stop_test_input()
{
    icetest_idma_disable();
    icetest_enable_path(false);
    icetest_reset();
}

}  // namespace

SCANERR icefile_input::open()
{
    if (is_open())
        return SCANERR_NOT_PERMITTED;
    if (!scanlib_is_scanning()) {
        scanlog_print1("%s scan not running; no icefile for you\n", __func__);
        return SCANERR_NOT_PERMITTED;
    }
    image_ = icefile_get_image_info();
    if (image_.total_rows == 0 || image_.pixels_per_row == 0 || lines_per_row() == 0) {
        scanlog_print1("%s invalid image info total_rows=%d pixels_per_row=%d\n", __func__,
                       image_.total_rows, image_.pixels_per_row);
        return SCANERR_INVALID_PARAM;
    }
    bytes_ = lines_fed_ = 0;
    buffer_.reset(ice_dma_alloc_system(lines_per_buffer * bytes_per_line()));
    if (!buffer_ || ddma_descriptor_alloc_single(desc_) != SCANERR_NONE) {
        buffer_.reset();
        return SCANERR_OUT_OF_MEMORY;
    }
    start_test_input();
    return SCANERR_NONE;
}

void icefile_input::close()
{
    if (!is_open())
        return;
    stop_test_input();
    ddma_descriptor_free_single(desc_);
    buffer_.reset();
}

std::uint32_t icefile_input::lines_per_row() const
{
    return static_cast<std::uint32_t>(
        std::ranges::count_if(pic_wdma_get_manager().channels, &ice_dma_channel::is_open));
}

// --- lines

std::span<std::uint8_t> icefile_input::free_room()
{
    return std::span{buffer_.get(), lines_per_buffer * bytes_per_line()}.subspan(bytes_);
}

SCANERR icefile_input::add(std::uint32_t bytes)
{
    bytes_ += bytes;
    return free_room().empty() ? flush() : SCANERR_NONE;
}

SCANERR icefile_input::flush()
{
    const bool is_whole = bytes_ % bytes_per_line() == 0;
    const SCANERR scerr = feed(std::exchange(bytes_, 0) / bytes_per_line());
    return scerr == SCANERR_NONE && !is_whole ? SCANERR_INVALID_PARAM : scerr;
}

SCANERR icefile_input::feed(std::uint32_t lines)
{
    cpu_dcache_clean_range(buffer_.get(), lines * bytes_per_line());
    for (std::uint32_t done = 0; done < lines;) {
        std::uint32_t next = lines - done;
        if (SCANERR scerr = wait_for_room(next); scerr != SCANERR_NONE)
            return scerr;
        run_dma(done, next);
        done += next;
        lines_fed_ += next;
    }
    return SCANERR_NONE;
}

// Lowers the number to what the scan has room for.
SCANERR icefile_input::wait_for_room(std::uint32_t &lines) const
{
    constexpr std::uint32_t patience_ticks = 30 * TX_TICKS_PER_SECOND;
    for (std::uint32_t waited = 0; waited < patience_ticks; ++waited) {
        if (!scanlib_is_scanning())
            return SCANERR_CANCELLED;
        const std::uint32_t room = rows_with_buffers() * lines_per_row();
        if (room > lines_fed_) {
            lines = std::min(lines, room - lines_fed_);
            return SCANERR_NONE;
        }
        tx_thread_sleep(1);
    }
    return SCANERR_TIMEDOUT;
}

void icefile_input::run_dma(std::uint32_t first_line, std::uint32_t lines)
{
    desc_->config_flags = DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK | DDMA_DESCRIPTOR_CONFIG_INT |
                          DDMA_DESCRIPTOR_CONFIG_STOP;
    desc_->src_addr = desc_->fw_src_addr =
        bus_address(buffer_.get() + first_line * bytes_per_line());
    desc_->length = lines * bytes_per_line();
    ddma_descriptor_flush(desc_);
    icetest_idma_run_desc(desc_, bytes_per_line());
}
