#include "common/system/pipes/printer_turns.h"

#include "testing/board_fixture.h"

// Whoever has waited for the I/O time-out, 15 s, has waited for long. A pause of 3 s is long.
class PrinterTurns : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        till.wait();
        till.begin();
        guest.wait();
    }

    printer_turn till, guest;
};

TEST_F(PrinterTurns, pass_to_a_guest_who_has_waited_for_long_in_a_long_pause)
{
    board.run_for(14s);
    till.end_document(300);
    EXPECT_FALSE(guest.is_next());
    board.run_for(1s);
    till.end_document(299);
    EXPECT_FALSE(guest.is_next());
    till.end_document(300);
    EXPECT_TRUE(guest.is_next());
}

TEST_F(PrinterTurns, pass_to_any_guest_once_the_pauses_have_added_up)
{
    for (int document = 0; document < 5; ++document) {
        EXPECT_FALSE(guest.is_next());
        till.end_document(300);
    }
    EXPECT_TRUE(guest.is_next());
}

TEST_F(PrinterTurns, stay_with_a_host_whose_next_document_comes_at_once)
{
    till.end_document(0);
    board.run_for(400ms);
    till.check_pause();
    till.wait();
    EXPECT_TRUE(till.is_next());
    EXPECT_FALSE(guest.is_next());
    till.begin();
    till.end_document(0);
    board.run_for(500ms);
    till.check_pause();
    EXPECT_TRUE(guest.is_next());
}

// As IPP's jobs do, and LPD's files.
TEST_F(PrinterTurns, count_the_wait_of_a_connection_that_goes_on_with_another)
{
    board.run_for(15s);
    till.end_document(300);
    guest.begin();
    till.wait();
    guest.leave();
    till.begin();
    printer_turn next_of_guest;
    next_of_guest.wait();
    till.end_document(300);
    EXPECT_TRUE(next_of_guest.is_next());
}

// Each of them waits for one job of the other host. Together they would tear that apart.
TEST_F(PrinterTurns, add_up_no_waits_of_jobs_that_end_with_commands)
{
    for (int job = 0; job < 3; ++job) {
        board.run_for(8s);
        till.end_document(300);
        EXPECT_FALSE(guest.is_next()) << job;
        till.leave();
        guest.begin();
        till.forget_job();
        till.wait();
        guest.take_commands();
        guest.leave();
        till.begin();
        guest.wait();
    }
}
