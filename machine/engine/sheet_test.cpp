/*
 * Checks how a sheet packs its dots, and how sheets become files. Random rows go through
 * print_row() and are compared dot by dot with a plain calculation. The tests of the files share a
 * folder and a count of pending sheets: prepare() raises it, the bin's callback lowers it while
 * the board runs, and take() waits for zero before it asks the bin to publish.
 */
#include "machine/engine/sheet.h"

#include <filesystem>
#include <fstream>
#include <png.h>
#include <random>

#include "machine/engine/sheet_files.h"
#include "testing/board_fixture.h"

using machine::sheet;
using testing::ElementsAre;

TEST(Sheet, takes_a_row_at_any_column_but_not_in_its_margins)
{
    // This makes a sheet of 251 by 194 dots, of which only columns 96 to 154 and rows 96 and 97
    // take toner.
    constexpr unsigned printable_columns = 59, printable_rows = 2;
    constexpr unsigned edge = sheet::unprintable_edge, right_edge = edge + printable_columns,
                       bottom_edge = edge + printable_rows;
    constexpr unsigned width = right_edge + edge, length = bottom_edge + edge;
    std::minstd_rand random;
    for (int round = 0; round < 2000; ++round) {
        // With x up to 179 and up to 200 dots, rows can start in either margin and run past the
        // paper's edge. Below, y goes from 95 to 98: both printable rows and a margin row on each
        // side.
        unsigned bits = 1 + random() % 2, x = random() % 180, count = 1 + random() % 200;
        unsigned y = edge - 1 + random() % 4;
        std::vector<std::uint8_t> dots((count * bits + 7) / 8);
        std::ranges::generate(dots, [&] { return random() >> 8; });
        auto given = [&](unsigned i) {
            // At 2 bits, dot 5 starts at bit 10: byte 1, shifted right by 8 - 2 - 2 = 4.
            return dots[i * bits / 8] >> (8 - bits - i * bits % 8) & ((1u << bits) - 1);
        };

        sheet printed{{width, length}, bits};
        printed.print_row(x, y, dots, count);
        unsigned sum = 0;
        for (unsigned column = 0; column < width; ++column) {
            bool is_printable =
                column >= edge && column < right_edge && y >= edge && y < bottom_edge;
            bool is_given = column >= x && column < x + count;
            unsigned expected = is_printable && is_given ? given(column - x) : 0;
            ASSERT_EQ(printed.dot(column, y), expected) << "round " << round << ", " << column;
            sum += expected;
        }
        // Unlike the loop, toner() also covers the other rows and the spare bits at the end of
        // each row.
        ASSERT_EQ(printed.toner(), sum);
    }
}

class SheetFiles : public board_test {
protected:
    ~SheetFiles() override { std::filesystem::remove_all(folder); }

    void prepare(machine::sheet_files &bin, const sheet &printed)
    {
        bin.prepare(std::make_shared<sheet>(printed), [this] { --preparing_; });
        ++preparing_;
    }
    void wait_for_files()
    {
        while (preparing_ > 0)
            board.run_for(1ms);
    }
    bool take(machine::sheet_files &bin)
    {
        wait_for_files();
        return bin.take();
    }

    std::string folder = testing::TempDir() + "sheets-" + std::to_string(getpid());
    std::vector<std::string> announced;
    std::function<void(const std::string &)> announce = [this](const std::string &path) {
        announced.push_back(path);
    };

private:
    int preparing_ = 0;
};

TEST_F(SheetFiles, hold_the_sheet_that_left_last_and_number_on)
{
    std::filesystem::create_directories(folder);
    // An empty file will do, as only its name counts: the next number is 42.
    std::ofstream{folder + "/sheet-000041.png"};
    machine::sheet_files bin{folder, announce};
    constexpr unsigned width = 200, length = 210, column = 96, row = 100;
    sheet jammed{{3000, 3000}}, printed{{width, length}, 2};
    printed.print_row(column, row, std::array<std::uint8_t, 1>{0b00'01'10'11}, 4);
    // This large sheet may still be being encoded when the next one comes. The second encoder
    // waits for the first and then replaces its file, so only numbers 41 and 42 remain.
    prepare(bin, jammed);
    prepare(bin, printed);
    ASSERT_TRUE(take(bin));
    ASSERT_THAT(announced, ElementsAre(folder + "/sheet-000042.png"));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator{folder}, {}), 2);

    png_image image{.version = PNG_IMAGE_VERSION};
    ASSERT_TRUE(png_image_begin_read_from_file(&image, announced[0].c_str()));
    ASSERT_EQ(std::pair(image.width, image.height), std::pair(width, length));
    std::vector<std::uint8_t> grey(PNG_IMAGE_SIZE(image));
    ASSERT_TRUE(png_image_finish_read(&image, nullptr, grey.data(), 0, nullptr));
    // Dots of 0, 1, 2 and 3 turn into 255, 170, 85 and 0. The fifth is bare paper.
    EXPECT_THAT(std::span{grey}.subspan(row * width + column, 5),
                ElementsAre(255, 170, 85, 0, 255));
}

// Under the name that the sheet has while it is written, others may have left a link.
TEST_F(SheetFiles, replace_no_file_outside_of_their_folder)
{
    std::string elsewhere = folder + "/elsewhere", own = folder + "/own";
    std::filesystem::create_directories(own);
    std::ofstream{elsewhere} << "kept";
    machine::sheet_files bin{own, announce};
    prepare(bin, sheet{{200, 200}});
    wait_for_files();
    // The name has a random part, so it is found as the folder's only entry.
    const std::filesystem::path unfinished = *std::filesystem::directory_iterator{own};
    std::filesystem::remove(unfinished);
    std::filesystem::create_symlink(elsewhere, unfinished);
    prepare(bin, sheet{{200, 200}});
    EXPECT_TRUE(take(bin));
    EXPECT_EQ(std::filesystem::file_size(elsewhere), 4u);
}

// In two containers, printers may even have the same process number.
TEST_F(SheetFiles, do_not_mix_with_those_of_another_printer)
{
    machine::sheet_files one{folder, announce}, other{folder, announce};
    prepare(one, sheet{{200, 200}});
    prepare(other, sheet{{200, 200}});
    // Both bins start at number 1, as there was no file yet. The second finds that name taken and
    // moves on to 2.
    EXPECT_TRUE(take(one));
    EXPECT_TRUE(take(other));
}

TEST_F(SheetFiles, refuse_a_sheet_when_the_folder_cannot_be_written)
{
    // With a plain file in the folder's place, the encoder can't open its output. It still calls
    // back, or the wait would never end, and take() reports the failure.
    std::ofstream{folder};
    machine::sheet_files bin{folder, announce};
    prepare(bin, sheet{{200, 200}});
    EXPECT_FALSE(take(bin));
    EXPECT_TRUE(announced.empty());
}
