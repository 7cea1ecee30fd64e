/*
 * Runs the whole firmware on a board and acts as the output bin of its engine. The constructor
 * connects the object to the engine, and SetUp() starts the firmware and waits for the end of the
 * warm-up. From then on a sheet is held by prepare() and handed by take() to receive(). Print data
 * enters through send() and the operator's actions through order(). The other waits are conditions
 * given to wait_until(), which adds the printer's state to the message when the time is over.
 */
#include "testing/printer_fixture.h"

#include <algorithm>
#include <cstring>
#include <sstream>

#include "common/pages/status/print_status.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/smech.h"
#include "common/system/jobs/job_table.h"
#include "common/system/pipes/host_fixture.h"
#include "machine/engine/print_engine.h"
#include "machine/engine/sheet_files.h"
#include "machine/operator/operator.h"
#include "machine/panel/panel_reader.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"
#include "testing/kernel_start.h"
#include "testing/test_ram.h"

namespace {

// The size starts from a constant, which is in place before constructors run, so this assignment
// is not overwritten.
const test_with_product_ram ram;

// Longer than any gap between the steps of a job, such as the end of its pipe and its grant.
constexpr std::chrono::milliseconds idle_time = 100ms;

// The status, the panel's text and the jobs, for the message of a wait that failed.
std::string describe_printer(test_board &board)
{
    print_status word = pec_get_current_printstatus();
    std::ostringstream text;
    text << "the status is " << std::hex << word << std::dec << " (" << print_status_text(word)
         << "), the panel shows \"" << machine::read_panel_line(board.panel(), 0) << "\" and \""
         << machine::read_panel_line(board.panel(), 1) << "\"";
    for (const job_entry &job : job_table()) {
        if (job.stage != job_stage::no_job)
            text << ", " << sjm_job_type_name(job.job_type) << " " << job.job_id
                 << (job.has_started() ? " has started" : " waits");
    }
    return text.str();
}

}  // namespace

printer_test::printer_test()
{
    board.engine().connect(this);
}

// Defined here because destroying the list of hosts needs the complete type, which the header only
// declares.
printer_test::~printer_test() = default;

void printer_test::SetUp()
{
    ASSERT_TRUE(tx_initialising()) << "The kernel starts once: run this through ctest";
    scanplat_use_null_mech(!has_scan_mechanism);
    firmware_start_as(self_, "test", test_priority);
    // Any status but these two ends the wait, so a printer that comes up without paper passes as
    // well.
    ASSERT_TRUE(wait_until([] {
        print_status word = pec_get_current_printstatus();
        return word != status_starting && word != status_warming_up;
    }));
}

void printer_test::TearDown()
{
    EXPECT_EQ(machine::misuse_count(), 0u) << "see the error output";
}

void printer_test::prepare(std::shared_ptr<const machine::sheet> next,
                           std::function<void()> when_ready)
{
    next_sheet_ = std::move(next);
    // Called back at once, from within prepare(), so the bin adds no delay of its own.
    when_ready();
}

bool printer_test::take()
{
    receive(*next_sheet_);
    next_sheet_.reset();
    return true;
}

std::string printer_test::order(std::string_view text)
{
    using answer = machine::printer_operator::answer;
    answer given = board.person().carry_out(text);
    // An order that was refused is not waited for: is_over is used only when the result is done.
    EXPECT_TRUE(given.result == answer::done && wait_until(given.is_over))
        << text << ": " << given.text;
    EXPECT_EQ(given.complaint(), "");
    return given.text + given.sight();
}

host &printer_test::send(std::string data)
{
    // A list keeps its elements in place, so the returned reference stays valid when more hosts
    // are added.
    host &sender = hosts_.emplace_back(std::move(data));
    sender.piece = 64 * 1024;
    EXPECT_EQ(PipeConnect(sender.pipe, true), 0);
    return sender;
}

testing::AssertionResult printer_test::wait_until(const std::function<bool()> &condition,
                                                  std::chrono::nanoseconds limit)
{
    testing::AssertionResult result = board.wait_until(condition, limit);
    return result ? result : result << "; " << describe_printer(board);
}

testing::AssertionResult printer_test::wait_for_sheets(std::size_t count)
{
    return wait_until([&] { return sheets.size() >= count; });
}

testing::AssertionResult printer_test::wait_for_status(print_status word)
{
    return wait_until([=] { return pec_get_current_printstatus() == word; });
}

testing::AssertionResult printer_test::wait_for_scanner(std::chrono::nanoseconds limit)
{
    return wait_until([] { return scanman_get_state() == SMSTATE_IDLE; }, limit);
}

testing::AssertionResult printer_test::wait_until_idle()
{
    // Rest has to last: each look that finds the printer busy restarts the 100 ms, so one last
    // seen busy at 40 ms passes at 140 ms at the earliest. Without hosts, the jobs and the engine
    // alone decide.
    auto last_busy = machine::now();
    return wait_until([&] {
        bool is_read =
            std::ranges::all_of(hosts_, [](const host &each) { return each.closed > 0; });
        if (!is_read || sjm_get_active_job_count() != 0 || !board.engine().clock().rests())
            last_busy = machine::now();
        return machine::now() - last_busy >= idle_time;
    });
}

void save_sheet(const machine::sheet &printed, const std::string &file)
{
    int error = machine::write_png(printed, file);
    EXPECT_EQ(error, 0) << file << ": " << std::strerror(error);
}

testing::AssertionResult same_sheet(const machine::sheet &printed, const machine::sheet &expected)
{
    if (printed == expected)
        return testing::AssertionSuccess();
    auto describe = [](const machine::sheet &which) {
        return testing::Message{} << which.size().width << " x " << which.size().length << " x "
                                  << which.bits_per_dot();
    };
    if (printed.size() != expected.size() || printed.bits_per_dot() != expected.bits_per_dot())
        return testing::AssertionFailure()
               << "the sheet has " << describe(printed) << " bits, not " << describe(expected);
    // Here the sheets have the same size but are not equal, so some row differs, and then some dot
    // in it. The loops have no bounds of their own and rely on both checks above.
    unsigned x = 0, y = 0;
    while (std::memcmp(printed.row(y).data(), expected.row(y).data(), printed.row_bytes()) == 0)
        ++y;
    while (printed.dot(x, y) == expected.dot(x, y))
        ++x;
    return testing::AssertionFailure() << "the dot at " << x << ", " << y << " is "
                                       << printed.dot(x, y) << ", not " << expected.dot(x, y);
}
