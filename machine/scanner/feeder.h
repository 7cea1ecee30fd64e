// feeder.h: the document feeder: a tray, and a path that takes one sheet after the other past the
// scan line, 2 inch apart. Backwards the motor takes a sheet that hasn't come far to the tray
// again.
//
// Lengths are in inches.
#pragma once

#include <deque>
#include <memory>

#include "machine/scanner/picture.h"

namespace machine {

class feeder {
public:
    using sheet = std::shared_ptr<const picture>;

    // --- what a person does

    // Replaces what lies in the tray.
    void load(std::deque<sheet> sheets) { tray_ = std::move(sheets); }
    void set_cover_open(bool open);
    // Has the next sheet that comes to the scan line get stuck there.
    void jam_next() { jams_next_ = true; }
    void let_pass() { jams_next_ = false; }
    // Takes out what has left the tray. The next sheets don't get stuck.
    void clear_path();

    // --- what the motor does

    // Backwards with a negative length. Nothing moves while the cover is open or a sheet is stuck.
    void move(double length);

    // --- what the levers feel, without their delay

    // In the tray, or still partly there.
    bool has_paper() const;
    // The lever before the scan line: it is up while a sheet lies there.
    bool lever_is_up() const;
    bool cover_is_open() const { return cover_open_; }

    // --- what the sensor and a person see

    // The sheet over the scan line, and how much of it has passed. Null between two sheets.
    struct view {
        sheet document;
        double from_top = 0;
    };
    view at_line() const;
    std::size_t sheets_in_tray() const { return tray_.size(); }
    std::size_t sheets_inside() const { return path_.size(); }
    // A sheet is jammed.
    bool is_stuck() const;
    // The cover is or was open over the sheets inside, so nobody scans them any more.
    bool was_opened() const { return was_opened_; }
    unsigned sheets_delivered() const { return delivered_; }

private:
    // The path begins where the first edge of a sheet in the tray rests.
    struct moving_sheet {
        sheet document;
        double top;  // the edge that goes first
        double end() const { return top - document->height_inches(); }
    };

    std::deque<sheet> tray_;
    std::deque<moving_sheet> path_;
    bool cover_open_ = false;
    bool jams_next_ = false;
    bool was_opened_ = false;  // over the sheets in the path
    unsigned delivered_ = 0;
};

}  // namespace machine
