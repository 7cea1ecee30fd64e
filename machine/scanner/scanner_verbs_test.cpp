/*
 * Orders a page into the glass or the feeder and, before any time passes, orders the same place
 * emptied, then runs the board until the first order is over and expects both places to be empty.
 */
#include <filesystem>
#include <fstream>

#include "machine/operator/operator.h"
#include "machine/scanner/scan_mechanism.h"
#include "testing/board_fixture.h"

class ScannerOrders : public board_test {
protected:
    ScannerOrders() { std::ofstream{file} << "P5 1 1 255\n\x80"; }
    ~ScannerOrders() override { std::filesystem::remove(file); }

    std::string file = testing::TempDir() + "page-" + std::to_string(getpid()) + ".pgm";
};

// Somebody notices a wrong name, and doesn't wait for that file.
TEST_F(ScannerOrders, replace_earlier_ones_whose_files_are_still_being_read)
{
    for (const std::string verb : {"glass", "feeder"}) {
        auto earlier = board.person().carry_out(verb + " " + file);
        board.person().carry_out(verb + " empty");
        while (!earlier.is_over())
            board.run_for(1ms);
    }
    EXPECT_FALSE(board.scanner().document());
    EXPECT_EQ(board.scanner().document_feeder().sheets_in_tray(), 0);

    // Without a later order the same file does arrive, so the empty places above come from the
    // replacement and not from a page that can't be read.
    auto only = board.person().carry_out("glass " + file);
    while (!only.is_over())
        board.run_for(1ms);
    EXPECT_TRUE(board.scanner().document());
}
