/*
 * Checks each sensor edge against what its sheet has to do next, and the motor's position against
 * the sheet's last edge. add() appends a sheet, take() records its edges and removes it when its
 * tail leaves the exit, and find_late_edge() catches an edge that doesn't come. A jam is only
 * reported: the sheets stay listed.
 */
#include "common/print/engine/paper_tracker.h"

#include <algorithm>
#include <span>

#include "common/base/debug/assert.h"
#include "common/devices/config/engine_config.h"

namespace {

constexpr std::uint32_t allowed_slip = steps_of_mm(20);
// A sheet may be longer than its page, up to Legal. A shorter one would lose part of the image.
constexpr std::uint32_t longest_sheet = steps_of_mm(356);
constexpr std::uint32_t allowed_shortness = steps_of_mm(4);

}  // namespace

bool paper_tracker::has_room() const
{
    // The test for 0 has to come first, since there is no last sheet to look at then.
    return count_ == 0 || (count_ < std::size(sheets_) && sheets_[count_ - 1].tail_at_top);
}

void paper_tracker::add(std::uint32_t position, std::uint32_t length)
{
    DBG_ASSERT(has_room());
    sheets_[count_++] = {.length = length, .picked = position};
}

// Only the newest sheet can be at the top sensor.
paper_tracker::finding paper_tracker::take_at_top(const paper_edge &edge)
{
    tracked_sheet &sheet = sheets_[count_ - 1];
    const bool awaits_lead = !sheet.lead_at_top;
    // A second leading edge, a tail without a lead and any edge after the tail are all paper that
    // wasn't picked.
    if (sheet.tail_at_top || edge.is_leading != awaits_lead)
        return {.jam = status_paper_left_inside};
    if (edge.is_leading) {
        sheet.lead_at_top = edge.position;
        return {};
    }
    sheet.tail_at_top = edge.position;
    // The allowance is added on the left because subtracting it from a small length would wrap
    // around. A 297 mm page accepts about 293 mm of paper, but not 292.
    if (edge.position - *sheet.lead_at_top + allowed_shortness < sheet.length)
        return {.jam = status_sheet_too_short};
    return {};
}

// Only the oldest sheet can be at the exit sensor.
paper_tracker::finding paper_tracker::take_at_exit(const paper_edge &edge)
{
    tracked_sheet &sheet = sheets_[0];
    if (edge.is_leading && sheet.lead_at_top && !sheet.lead_at_exit) {
        sheet.lead_at_exit = edge.position;
        return {};
    }
    // A tail counts only if the lead came by here and the tail has left the top sensor.
    if (edge.is_leading || !sheet.lead_at_exit || !sheet.tail_at_top)
        return {.jam = status_paper_left_at_exit};
    std::shift_left(sheets_, sheets_ + count_, 1);
    --count_;
    return {.sheet_is_out = true};
}

paper_tracker::finding paper_tracker::take(const paper_edge &edge)
{
    bool at_top = edge.sensor == sensor_top;
    if (is_empty())
        return {.jam = at_top ? status_paper_left_inside : status_paper_left_at_exit};
    return at_top ? take_at_top(edge) : take_at_exit(edge);
}

std::optional<print_status> paper_tracker::find_late_edge(const tracked_sheet &sheet,
                                                          std::uint32_t position)
{
    const engine_config_t &engine = engine_config();
    auto is_late = [=](std::uint32_t since, std::uint32_t way) {
        // The unsigned difference stays right when the step count wraps around.
        return position - since > way + allowed_slip;
    };
    if (!sheet.lead_at_top) {
        if (is_late(sheet.picked, engine.tray_to_top_sensor))
            return status_jam_at_feed;
    } else if (!sheet.lead_at_exit) {
        if (is_late(*sheet.lead_at_top, engine.top_sensor_to_exit_sensor))
            return status_jam_before_exit;
    } else if (!sheet.tail_at_top) {
        // Measured by the longest sheet and not by the page, so the jam shows after 356 + 20 = 376
        // mm.
        if (is_late(*sheet.lead_at_top, longest_sheet))
            return status_jam_at_top_sensor;
    } else if (is_late(*sheet.tail_at_top, engine.top_sensor_to_exit_sensor)) {
        return status_jam_at_exit;
    }
    return std::nullopt;
}

std::optional<print_status> paper_tracker::find_late_edge(std::uint32_t position) const
{
    for (const tracked_sheet &sheet : std::span{sheets_, count_}) {
        if (std::optional<print_status> jam = find_late_edge(sheet, position))
            return jam;
    }
    return std::nullopt;
}
