// paper_path.h: the sheets between the tray and the output bin, and how they jam.
//
//     tray     top sensor   transfer          fuser     exit sensor     bin
//      0 mm       40           55              130         170
//
// The sensors are closer together than the shortest paper is long.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include "machine/engine/output_bin.h"
#include "machine/engine/sheet.h"

namespace machine {

enum class paper_sensor { top, exit };

// Where a sheet gets stuck.
enum class jam_place {
    feed,    // before the top sensor
    middle,  // between the sensors
    top,     // under both sensors
    exit,    // under the exit sensor alone
};

class paper_path {
public:
    // `when_bin_ready` is called when waits_for_bin() may have become false.
    explicit paper_path(std::function<void()> when_bin_ready)
        : when_bin_ready_{std::move(when_bin_ready)}
    {
    }

    // Without a bin, sheets are only counted.
    void connect(output_bin *bin) { bin_ = bin; }

    // Returns false when another sheet is in the way.
    bool feed(paper_size size);
    // Moves all sheets that can move by one line.
    void step();
    bool covers(paper_sensor sensor) const;
    // Whether a sheet would leave within so many steps, and the bin isn't ready for it.
    bool waits_for_bin(unsigned steps) const;

    // Puts dots on the row that is at the transfer roller, if paper is there.
    void transfer(unsigned left, std::span<const std::uint8_t> dots, unsigned count,
                  unsigned bits_per_dot);
    // The row that is in the fuser loses its toner. Returns whether it had any.
    bool smear();

    // For the next sheet that is fed.
    void jam_next(jam_place place) { next_jam_ = place; }
    // Takes out the sheet that still protrudes from the tray.
    void clear_entrance();
    // Takes all paper out.
    void clear() { sheets_.clear(); }
    std::size_t sheets_inside() const { return sheets_.size(); }
    unsigned long sheets_delivered() const { return delivered_; }

private:
    struct moving_sheet {
        paper_size size;
        int stuck_at;                    // the leading edge gets no further
        int lead = 0;                    // lines from the tray to the leading edge
        std::shared_ptr<sheet> printed;  // null while it is white

        int tail() const { return lead - static_cast<int>(size.length); }
        bool covers(int place) const { return tail() < place && place <= lead; }
    };

    moving_sheet *sheet_at(int place);
    void prepare_bin(moving_sheet &finished);
    void deliver_first();

    std::deque<moving_sheet> sheets_;  // the one nearest to the exit first
    std::optional<jam_place> next_jam_;
    output_bin *bin_ = nullptr;
    std::function<void()> when_bin_ready_;
    unsigned bin_tasks_ = 0;  // sheets that the bin is preparing for
    unsigned long delivered_ = 0;
};

}  // namespace machine
