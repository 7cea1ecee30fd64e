// scan_mechanism.h: the carriage with the sensor, what lies on the glass, the document feeder and
// the levers. The firmware reaches it through pins and the stepper blocks only.
//
// The carriage's place is counted in lines of 1/600 inch from its stop. From there it passes the
// feeder's window, a dark frame, a white strip with a black mark, and the glass.
#pragma once

#include <array>
#include <memory>
#include <utility>
#include <vector>

#include "machine/core/clock.h"
#include "machine/scanner/feeder.h"
#include "machine/scanner/motor_drive.h"
#include "machine/scanner/scanner.h"
#include "machine/scanner/scanner_pace.h"

namespace machine {

class adc;
class printer_operator;

class scan_mechanism : public scanner {
public:
    // What the board connects it to.
    struct wiring {
        board_pins &pins;
        const pwm_blocks &pwm;
        adc &voltages;
        analog_front_end &front_end;
        stepper_block &flatbed_block, &feeder_block;
    };
    explicit scan_mechanism(const wiring &wires);

    row look(lamp colour) override;
    analog_front_end &converter() override { return front_end_; }
    void on_line_sync(std::function<void(scan_motor)> start) override
    {
        line_sync_ = std::move(start);
    }

    // --- what a person does

    // Null: the glass is empty.
    void lay_on_glass(std::shared_ptr<const picture> document);
    machine::feeder &document_feeder() { return feeder_; }
    // Call it after each change to document_feeder(), so that the firmware's sensors notice it.
    void touch_levers() { set_sensor_pins(); }
    // Half a second from now, so that the firmware notices that the cover was open.
    void close_cover_soon() { cover_closes_.after(milliseconds{500}); }
    bool is_cover_to_close() const { return cover_closes_.pending(); }
    // A speck on the feeder's window leaves a streak in every sheet.
    void set_dusty(bool dusty);
    void set_lamp_broken(bool broken) { lamp_is_broken_ = broken; }
    void set_carriage_broken(bool broken) { carriage_is_broken_ = broken; }
    scanner_pace &pace() { return pace_; }

    // --- what a person sees

    // What lies on the glass, or null.
    const picture *document() const { return document_.get(); }
    double carriage_line() const { return carriage_ / steps_per_line; }
    // For tests: where the carriage was left.
    void put_carriage(double line) { carriage_ = line * steps_per_line; }
    // One of the motors turns.
    bool moves() const { return flatbed_.turns() || paper_.turns(); }

private:
    static constexpr double steps_per_line = 32;  // full steps of the flatbed's motor

    // What lies over the sensor: a document's rows, or a surface of the bed.
    struct view {
        const picture *document = nullptr;
        bool in_feeder = false;
        unsigned first_row = 0, last_row = 0;
        std::uint16_t light = 0;  // beside and without the document
        bool has_mark = false;
        lamp colour = lamp::red;
        bool operator==(const view &) const = default;
    };

    // Moves carriage and sheets as far as the motors have turned.
    void follow();
    void set_sensor_pins();
    void begin_lines(scan_motor motor);
    bool is_in_page(scan_motor motor) const;
    view find_view(lamp colour);
    view find_rows(feeder::sheet document, double from_top, lamp colour);
    void place_columns(bool in_feeder);
    void show_document();
    void show_row(unsigned y);
    void show_bed();

    board_pins &pins_;
    analog_front_end &front_end_;
    motor_drive flatbed_, paper_;
    std::function<void(scan_motor)> line_sync_ = [](scan_motor) {};

    scanner_pace pace_;
    scan_motor page_motor_ = scan_motor::flatbed;  // the one that began lines last
    bool has_paused_ = false;                      // both motors have stood still since
    bool glass_is_read_ = false;  // lines began over the glass, and the carriage wasn't home since

    double carriage_ = 0;  // in steps from the stop
    bool carriage_is_broken_ = false;
    machine::feeder feeder_;
    bool lever_was_up_ = false;
    event lever_moves_;  // sets the pin of the path's lever, which follows late
    event cover_closes_{[this] {
        feeder_.set_cover_open(false);
        set_sensor_pins();
    }};
    event beat_{[this] { follow(); }};

    std::shared_ptr<const picture> document_;
    bool is_dusty_ = false, lamp_is_broken_ = false;

    std::array<std::uint16_t, sensor_dots> row_ = {};
    view row_view_;                // what row_ shows
    feeder::sheet last_document_;  // that the sensor has seen
    // By dot, where its sample stands in a row of the document, or -1 beside it.
    std::vector<int> columns_;
    feeder::sheet columns_document_;  // the document that columns_ belong to
    bool columns_in_feeder_ = false;  // and whether it is in the feeder
};

// Teaches the operator "glass", "feeder" and the other verbs of the scanner.
void add_scanner_verbs(printer_operator &person, scan_mechanism &scanner);

}  // namespace machine
