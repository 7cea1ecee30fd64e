// printer_fixture.h: the whole printer, switched on and ready, with its output bin and its
// operator.
//
//     class Copies : public printer_test {};
//
//     TEST_F(Copies, wait_for_paper)
//     {
//         order("load a4 1");
//         send(job_of_two_pages);                    // or test_job, see test_job.h
//         ASSERT_TRUE(wait_for_status(status_paper_out));
//         order("load auto");
//         ASSERT_TRUE(wait_until_idle());
//         ASSERT_EQ(sheets.size(), 2);
//         EXPECT_EQ(sheets[1].dot(300, 400), 1);
//         save_sheet(sheets[1], "/tmp/look.png");    // while you work on it
//     }
//
// All of the firmware runs, with the product's 128 MiB of RAM, and the test's body is a kernel
// thread of priority 16. Times are the board's. A test fails when a device was misused.
#pragma once

#include <deque>
#include <functional>
#include <list>
#include <string>

#include "common/pages/status/status_words.h"
#include "machine/engine/output_bin.h"
#include "testing/board_fixture.h"

struct host;

class printer_test : public testing::Test, private machine::output_bin {
protected:
    printer_test();
    ~printer_test() override;

    // Switches the printer on and waits until it has warmed up. A fixture that has something to
    // plug in or to take out does so before it calls this.
    void SetUp() override;
    void TearDown() override;

    // Has the operator carry out an order such as "jam exit", and returns the answer.
    std::string order(std::string_view text);

    // Sends print data through a pipe of its own, as a USB host does, and returns at once. The
    // result is for the printer's answers: see common/system/pipes/host_fixture.h.
    host &send(std::string data);

    // These fail when the time is over, which is a minute by default, and say what the printer
    // does.
    [[nodiscard]] testing::AssertionResult wait_until(const std::function<bool()> &condition,
                                                      std::chrono::nanoseconds limit = 60s);
    [[nodiscard]] testing::AssertionResult wait_for_sheets(std::size_t count);
    [[nodiscard]] testing::AssertionResult wait_for_status(print_status word);
    // Until the scanner is ready and scans nothing.
    [[nodiscard]] testing::AssertionResult wait_for_scanner(std::chrono::nanoseconds limit = 60s);
    // Until all that was sent has been read, no job is left and the engine rests.
    [[nodiscard]] testing::AssertionResult wait_until_idle();

    // Called for each sheet that comes out. By default it is added to `sheets`.
    virtual void receive(const machine::sheet &printed) { sheets.push_back(printed); }

    test_board board;
    std::deque<machine::sheet> sheets;  // some 4 MB each
    // To be set in a fixture's constructor. Without the mechanism, scans take no time and give
    // generated pictures.
    bool has_scan_mechanism = false;

private:
    void prepare(std::shared_ptr<const machine::sheet> next,
                 std::function<void()> when_ready) override;
    bool take() override;

    tx_thread self_;
    std::list<host> hosts_;
    std::shared_ptr<const machine::sheet> next_sheet_;
};

// Writes a PNG file.
void save_sheet(const machine::sheet &printed, const std::string &file);

// Names the first dot that differs.
testing::AssertionResult same_sheet(const machine::sheet &printed, const machine::sheet &expected);
