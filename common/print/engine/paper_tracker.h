// paper_tracker.h: follows the sheets in the paper path by the sensors' edges, and finds jams.
// Positions are the motor's step count, and one step is one line. It touches no hardware.
#pragma once

#include <cstdint>
#include <optional>

#include "common/devices/engine/sensors.h"
#include "common/print/manager/engine_messages.h"

class paper_tracker {
public:
    bool is_empty() const { return count_ == 0; }
    // Whether another sheet may be picked: the last one's tail has passed the top sensor, and not
    // too many are on their way.
    bool has_room() const;

    // A sheet of `length` lines is picked.
    void add(std::uint32_t position, std::uint32_t length);

    struct finding {
        bool sheet_is_out = false;  // the oldest one
        std::optional<print_status> jam;
    };
    finding take(const paper_edge &edge);
    // The jam of a sheet whose next edge is overdue.
    std::optional<print_status> find_late_edge(std::uint32_t position) const;

private:
    struct tracked_sheet {
        std::uint32_t length = 0;
        std::uint32_t picked = 0;
        std::optional<std::uint32_t> lead_at_top, tail_at_top, lead_at_exit;
    };

    static std::optional<print_status> find_late_edge(const tracked_sheet &sheet,
                                                      std::uint32_t position);
    finding take_at_top(const paper_edge &edge);
    finding take_at_exit(const paper_edge &edge);

    tracked_sheet sheets_[engine_pages_in_flight];  // the oldest first
    std::uint32_t count_ = 0;
};
