/*
 * Most cases here pair a job that strains the parser with a plainer one that must print the same
 * pages, so they test what comes out and not how the parser got there. Where a pair says too
 * little, the tests look at the number of pages, the replies to PJL or the extent of the ink.
 */
#include "interpreter/languages/pcl5/jobs_fixture.h"

namespace {

using namespace pcl5_testing;

TEST(Pcl5Parser, splits_sequences_into_commands)
{
    // In the first case the lower-case h ends one command but keeps the group &a for the next, and
    // the upper-case V ends the sequence, so the A after it is text.
    expect_same_pages({
        {"combined", "^&a720h1440VA", "^&a720H^&a1440VA"},
        {"four digits of a fraction", "^&a10.99999999CA", "^&a10.9999CA"},
        {"comment", "^&a<not 5H>720<caf\xc3\xa9>HA", "^&a720HA"},
        {"two signs", "^&a-+720HA", "A"},
        {"huge value", "^*p0x0Y^*c99999999999999a5b0P", "^*p0x0Y^*c65535a5b0P"},
        {"no group", "^&AB", "B"},
        {"escape within", "^&a72^&a1440HA", "^&a1440HA"},
        {"control code within", "AB^&a7\rC^\nD", "AB\rC\nD"},
        {"unknown data", "^&b3W^EXA^*z2WYYB", "AB"},
        {"sequence goes on after data", "^&l3wxxx2XA^*c1wx5a5b0P", "A^*c5a5b0P"},
        {"data cut short", job("A^&b9W") + "123456789B", "AB"},
    });
}

TEST(Pcl5Parser, builds_characters_of_several_bytes)
{
    // Unicode in UTF-8, strictly or not, and Latin 1.
    const job unicode = "^(18N^&t1008P", lenient = "^(18N^&t83P", latin = "^(0N";
    // The lenient case takes the low bits of each byte without checking the high ones: e2 42 6c
    // gives 2, 2 and 2c, which make 20AC, the same character as the strict e2 82 ac.
    expect_same_pages({
        {"UTF-8", unicode + "A\xc3\xa9", latin + "A\xe9"},
        {"overlong", unicode + "A\xc0\x80Z", "A Z"},
        {"beyond 16 bits", unicode + "A\xf0\x9f\x98\x80Z", "A Z"},
        {"stray byte", unicode + "A\xa9Z", "A Z"},
        {"wrong bytes are read again", unicode + "\xe4XY", " XY"},
        {"so is an escape", unicode + "A\xe2\x82^&a5CB", "A    B"},
        {"lenient", lenient + "\xe2\x42\x6c", unicode + "\xe2\x82\xac"},
        {"two bytes in a one-byte set", "^&t38PA\x90\x41Z", "A Z"},
    });
}

TEST(Pcl5Parser, prints_control_codes_as_data)
{
    const job pc = "^(10U";
    expect_same_pages({
        {"display functions", pc + "^Y^E\rA^ZB", pc + "^&p3X^E\r\r\n^&p3XA^ZB"},
    });
    constexpr int character_width = 60;
    EXPECT_GT(ink_of(pc + "^&p2X\f\f").width, character_width);  // so both print
}

TEST(Pcl5Parser, dumps_bytes_in_hex_mode)
{
    // The reset's two bytes, 1b 45, take the first places of the line and leave 14. The job sends
    // 15 bytes of ff, so that one has to go to a second line.
    constexpr int rest_of_line = 14;  // a line shows 16 bytes
    job dumped = job("^%-12345X@PJL SET PAPER=LETTER\n@PJL ENTER LANGUAGE=HEX\n^E") +
                 repeated(rest_of_line + 1, "\xff");
    expect_same_pages(interpreter_run_job(dumped.bytes),
                      print(job("1b 45 ") + repeated(rest_of_line, "ff ") + "\r\nff"));
}

TEST(Pcl5Parser, hands_the_exit_sequence_to_pjl)
{
    // The exit sequence comes while ^&f0X has a macro definition open, and must end the job all
    // the same instead of being recorded.
    interpreter_run run = print("A^&f0X^%-12345X@PJL ECHO next\n");
    EXPECT_EQ(run.pages.size(), 1u);
    EXPECT_EQ(run.replies, "@PJL ECHO next\r\n\f");
    // Another spelling ends the job too, and what follows is a job of its own.
    EXPECT_EQ(print("A^%12345X^EB").pages.size(), 2u);
}

TEST(Pcl5Parser, prints_text_without_any_command)
{
    EXPECT_EQ(interpreter_run_job("one\ftwo").pages.size(), 2u);
    EXPECT_EQ(interpreter_run_job(std::string(3000, 'x')).pages.size(), 1u);
}

}  // namespace
