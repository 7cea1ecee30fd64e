/*
 * Turns descriptors queued in memory into one line of dots for each call of next_line(). The
 * registers set the page's geometry; arming copies it into countdowns, start_page() lets an armed
 * block enter the page, and next_line() spends the top margin, then the rows, and stops the block
 * after the last. status_ gathers what happened and drives the interrupt, so it changes only
 * through set_status().
 */
#include "machine/engine/video_block.h"

#include <algorithm>
#include <cstring>

#include "machine/engine/sheet.h"

namespace machine {
namespace {

constexpr char name[] = "video";

enum video_register : std::uint32_t {
    reg_control = 0x000,
    reg_status = 0x004,
    reg_depth = 0x008,
    reg_left = 0x00C,
    reg_top = 0x010,
    reg_width = 0x014,
    reg_rows = 0x018,
    reg_toner = 0x01C,
    reg_queue = 0x800,
    reg_queued = 0x804,
};

constexpr std::uint32_t status_descriptor_done = 0x1;
constexpr std::uint32_t status_page_done = 0x2;
constexpr std::uint32_t status_underrun = 0x4;

constexpr std::uint32_t dot_count_mask = 0xFFFF;
constexpr unsigned toner_of_black_dot = 3;

}  // namespace

void video_block::set_status(std::uint32_t status)
{
    status_ = status;
    interrupt_.set(status != 0);
}

void video_block::start_page()
{
    // A sheet that comes while the block is stopped leaves it stopped.
    if (state_ == state::armed)
        state_ = state::in_page;
}

std::optional<video_block::line> video_block::fetch_row()
{
    if (descriptors_.empty()) {
        // Reported once a page, so clearing the status bit doesn't bring it back for the next
        // missing row. Arming resets this.
        if (!has_underrun_) {
            has_underrun_ = true;
            report_misuse(name, "has no data for row %u", rows_ - rows_left_);
            set_status(status_ | status_underrun);
        }
        return std::nullopt;
    }
    descriptor &current = descriptors_.front();
    // Rows end on whole bytes: 1001 dots of 1 bit take (1001 + 7) / 8 = 126.
    std::span<std::byte> bytes = device_memory(name, current.address, (width_ * depth_ + 7) / 8);
    // The descriptor moves on before the bytes are checked, so an unreadable row costs one row and
    // the later ones keep their places.
    current.address += current.stride;
    if (--current.rows == 0) {
        // This ends the life of `current`.
        descriptors_.pop_front();
        set_status(status_ | status_descriptor_done);
    }
    if (bytes.empty())
        return std::nullopt;
    std::span dots{reinterpret_cast<const std::uint8_t *>(bytes.data()), bytes.size()};
    toner_ += sum_of_dots(dots, width_, depth_) * (depth_ == 1 ? toner_of_black_dot : 1);
    return line{.left = left_, .count = width_, .bits_per_dot = depth_, .dots = dots};
}

std::optional<video_block::line> video_block::next_line()
{
    if (top_lines_left_ > 0) {
        --top_lines_left_;
        return std::nullopt;
    }
    std::optional<line> row;
    if (rows_left_ > 0) {
        // Counted even without data, so an underrun doesn't lengthen the page.
        row = fetch_row();
        --rows_left_;
    }
    if (rows_left_ == 0) {
        state_ = state::stopped;
        set_status(status_ | status_page_done);
    }
    return row;
}

bool video_block::lacks_data_for(unsigned lines) const
{
    std::uint32_t queued = 0;
    for (const descriptor &each : descriptors_)
        queued += each.rows;
    // Near the page's end fewer rows suffice: with 20 queued and 20 left, a question about 50
    // lines gets false; with 30 left, true.
    return state_ != state::stopped && queued < std::min(lines, rows_left_);
}

void video_block::set_armed(bool armed)
{
    state_ = armed ? state::armed : state::stopped;
    // The toner count and the status survive a stop.
    if (!armed)
        return descriptors_.clear();
    top_lines_left_ = top_;
    rows_left_ = rows_;
    toner_ = 0;
    has_underrun_ = false;
}

void video_block::queue(std::uint32_t address)
{
    std::span<std::byte> bytes = device_memory(name, address, sizeof(descriptor));
    if (bytes.empty())
        return;
    descriptor added;
    std::memcpy(&added, bytes.data(), sizeof added);
    // fetch_row() decrements before it compares, so zero rows would wrap to 4294967295.
    if (added.rows == 0)
        return report_misuse(name, "got a descriptor without rows");
    descriptors_.push_back(added);
}

std::uint32_t video_block::read(std::uint32_t offset)
{
    switch (offset) {
    case reg_control:
        return state_ != state::stopped;
    case reg_status:
        return status_;
    case reg_toner:
        return toner_;
    case reg_queued:
        return static_cast<std::uint32_t>(descriptors_.size());
    default:
        return 0;
    }
}

void video_block::write(std::uint32_t offset, std::uint32_t value)
{
    // fetch_row() uses depth and width for each row, so they must hold still from arming on.
    if (offset >= reg_depth && offset <= reg_rows && state_ != state::stopped)
        return report_misuse(name, "register 0x%03x was written during a page", offset);
    switch (offset) {
    case reg_control:
        return set_armed(value & 1);
    case reg_status:
        // Writing 1 to a status of 3 leaves 2, and the interrupt stays raised.
        return set_status(status_ & ~value);
    case reg_queue:
        return queue(value);
    case reg_depth:
        depth_ = value == 2 ? 2 : 1;
        break;
    case reg_left:
        left_ = value & dot_count_mask;
        break;
    case reg_top:
        top_ = value;
        break;
    case reg_width:
        width_ = value & dot_count_mask;
        break;
    case reg_rows:
        rows_ = value;
        break;
    }
}

}  // namespace machine
