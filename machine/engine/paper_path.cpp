/*
 * Moves a queue of sheets line by line past fixed places, with each sheet's position given by its
 * leading edge. step() moves them, asks the bin to prepare when a sheet's end leaves the fuser,
 * and delivers the sheet when its end reaches the exit sensor. Between steps, transfer() and
 * smear() change the row that lies at their roller. The caller checks waits_for_bin() before
 * stepping, as step() itself doesn't wait.
 */
#include "machine/engine/paper_path.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace machine {
namespace {

constexpr int top_sensor_place = dots_of_mm(40);
constexpr int transfer_place = dots_of_mm(55);
constexpr int fuser_place = dots_of_mm(130);
constexpr int exit_sensor_place = dots_of_mm(170);

constexpr int nowhere = std::numeric_limits<int>::max();
constexpr int a_little = dots_of_mm(5);

// Where the leading edge stops.
int lead_in_jam(jam_place place, paper_size size)
{
    switch (place) {
    case jam_place::feed:
        return top_sensor_place - a_little;
    case jam_place::middle:
        return fuser_place - a_little;
    case jam_place::top:
        return exit_sensor_place + a_little;
    case jam_place::exit:
        break;
    }
    return exit_sensor_place - a_little + static_cast<int>(size.length);
}

}  // namespace

bool paper_path::feed(paper_size size)
{
    // A negative tail means that the last sheet is still partly in the tray. The planned jam is
    // used up only by a feed that succeeds.
    if (!sheets_.empty() && sheets_.back().tail() < 0)
        return false;
    std::optional<jam_place> jam = std::exchange(next_jam_, std::nullopt);
    sheets_.push_back({.size = size, .stuck_at = jam ? lead_in_jam(*jam, size) : nowhere});
    return true;
}

void paper_path::prepare_bin(moving_sheet &finished)
{
    if (!bin_)
        return;
    if (!finished.printed)
        finished.printed = std::make_shared<sheet>(finished.size);
    // Counted before the call, because the bin may answer at once and the callback counts down.
    ++bin_tasks_;
    bin_->prepare(finished.printed, [this] {
        --bin_tasks_;
        when_bin_ready_();
    });
}

void paper_path::deliver_first()
{
    moving_sheet &first = sheets_.front();
    if (bin_ && !bin_->take()) {
        // One line back puts the tail just before the sensor, which therefore stays covered.
        --first.lead;  // its end stays under the exit sensor
        first.stuck_at = first.lead;
        return;
    }
    sheets_.pop_front();
    ++delivered_;
}

void paper_path::clear_entrance()
{
    if (!sheets_.empty() && sheets_.back().lead < top_sensor_place)
        sheets_.pop_back();
}

void paper_path::step()
{
    int obstacle = nowhere;
    // Runs from the exit backwards, so each sheet sees where the one ahead is after this step. A
    // stuck sheet thus holds up those behind it.
    for (moving_sheet &each : sheets_) {
        if (each.lead < std::min(each.stuck_at, obstacle)) {
            ++each.lead;
            // Equality is enough and holds once for each sheet, since the edge advances by single
            // lines.
            if (each.tail() == fuser_place)
                prepare_bin(each);
        }
        obstacle = each.tail() - a_little;
    }
    if (!sheets_.empty() && sheets_.front().tail() == exit_sensor_place)
        deliver_first();
}

bool paper_path::covers(paper_sensor sensor) const
{
    int place = sensor == paper_sensor::top ? top_sensor_place : exit_sensor_place;
    return std::ranges::any_of(sheets_,
                               [=](const moving_sheet &each) { return each.covers(place); });
}

bool paper_path::waits_for_bin(unsigned steps) const
{
    // With the tail 30 lines before the exit sensor, 30 steps would deliver the sheet and 29
    // wouldn't.
    return bin_tasks_ > 0 && !sheets_.empty() &&
           sheets_.front().tail() + static_cast<int>(steps) >= exit_sensor_place;
}

paper_path::moving_sheet *paper_path::sheet_at(int place)
{
    auto found =
        std::ranges::find_if(sheets_, [=](const moving_sheet &each) { return each.covers(place); });
    return found == sheets_.end() ? nullptr : &*found;
}

void paper_path::transfer(unsigned left, std::span<const std::uint8_t> dots, unsigned count,
                          unsigned bits_per_dot)
{
    moving_sheet *paper = sheet_at(transfer_place);
    if (!paper)
        return;
    // The first row fixes the sheet's depth; later rows of another depth are dropped.
    if (!paper->printed)
        paper->printed = std::make_shared<sheet>(paper->size, bits_per_dot);
    // Row 0 is at the roller when the leading edge has just reached it.
    if (paper->printed->bits_per_dot() == bits_per_dot)
        paper->printed->print_row(left, paper->lead - transfer_place, dots, count);
}

bool paper_path::smear()
{
    moving_sheet *paper = sheet_at(fuser_place);
    return paper && paper->printed && paper->printed->erase_row(paper->lead - fuser_place);
}

}  // namespace machine
