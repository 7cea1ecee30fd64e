#include "machine/scanner/feeder.h"

#include <algorithm>

namespace machine {
namespace {

constexpr double gap = 2;  // between two sheets
constexpr double scan_line = 3;
constexpr double exit_roller = scan_line + 1;
// The lever before the scan line goes up and down as an edge passes these places.
constexpr double lever_up = scan_line - 1.01;
constexpr double lever_down = scan_line - 0.82;

}  // namespace

void feeder::set_cover_open(bool open)
{
    cover_open_ = open;
    if (open && !path_.empty())
        was_opened_ = true;
}

void feeder::clear_path()
{
    path_.clear();
    jams_next_ = was_opened_ = false;
}

// A sheet that has left the lever is nearly out, and doesn't jam any more.
bool feeder::is_stuck() const
{
    return jams_next_ && !path_.empty() && path_.front().top > scan_line &&
           path_.front().end() < lever_down;
}

void feeder::move(double length)
{
    if (length == 0 || cover_open_ || is_stuck())
        return;
    for (moving_sheet &each : path_)
        each.top += length;
    while (!path_.empty() && path_.front().end() > exit_roller) {
        path_.pop_front();
        ++delivered_;
    }
    while (!path_.empty() && path_.back().top <= 0) {
        tray_.push_front(path_.back().document);
        path_.pop_back();
    }
    if (path_.empty())
        was_opened_ = false;
    while (length > 0 && !tray_.empty() && (path_.empty() || path_.back().end() > gap)) {
        // The sheet ahead may be one that was left inside, and far away. The new one still comes
        // no further than the motor has moved it.
        const double ahead = path_.empty() ? length : path_.back().end() - gap;
        path_.push_back({tray_.front(), std::min(ahead, length)});
        tray_.pop_front();
    }
}

bool feeder::has_paper() const
{
    return !tray_.empty() ||
           std::ranges::any_of(path_, [](const moving_sheet &each) { return each.end() < 0; });
}

bool feeder::lever_is_up() const
{
    return std::ranges::any_of(path_, [](const moving_sheet &each) {
        return each.top >= lever_up && each.end() < lever_down;
    });
}

feeder::view feeder::at_line() const
{
    for (const moving_sheet &each : path_) {
        if (each.top >= scan_line && each.end() < scan_line)
            return {each.document, each.top - scan_line};
    }
    return {};
}

}  // namespace machine
