/*
 * Checks the debug switches and the functions that move levels, through their effect on the masks
 * and on the console text. Each test starts from empty masks and warnings switched on. A switch
 * goes through DBGparseOptions() as the only argument behind a program name, and what is left of
 * it shows whether it was read. Where the interpreter would end, the tests expect the exception
 * interpreter_stopped.
 */
#include "interpreter/runtime/debug/dbg.h"

#include "interpreter/host/testing.h"

namespace {

using testing::HasSubstr;

class DebugSwitches : public hosted_test {
protected:
    // The settings are static, so changes made by one test would otherwise last into the next.
    DebugSwitches()
    {
        for (int whom = 0; whom < DBGMAX; ++whom) {
            DBGsetMask(whom, 0);
            DBGsetWarnings(whom, 1);
        }
    }

    // Answers what is left of the switch.
    static std::string parse(std::string text)
    {
        // The parser starts at argument 1 and writes into it, so the text is a copy of the test's
        // own. The answer is a new string, made before that copy goes.
        char program[] = "page";
        char *argv[] = {program, text.data()};
        DBGparseOptions(2, argv);
        return argv[1];
    }
};

// Behind PCL's letter, "V", stands a mask, a range, or one digit for the levels between it and 5.
TEST_F(DebugSwitches, set_the_levels_of_a_module)
{
    // "3" stands for levels 3 to 5, bits 0x38, and "8" for 5 to 8, bits 0x1e0. "DV:" shows that
    // the dash may be missing and that no digits mean an empty mask.
    struct {
        const char *text;
        std::uint32_t mask;
    } cases[] = {
        {"-DV:A1", 0xa1}, {"DV:", 0},     {"-DV9:12", 0x1e00},     {"-DV3", 0x38},
        {"-DV8", 0x1e0},  {"-DV5", 0x20}, {"-DV0:31", 0xffffffff}, {"-DV07:7", 0x80},
    };
    for (const auto &[text, mask] : cases) {
        DBGsetMask(DBGPCL, 0);
        EXPECT_EQ(parse(text), "") << text;
        EXPECT_EQ(DBGmask(DBGPCL), mask) << text;
    }
    // A switch of someone else must stay as it is.
    EXPECT_EQ(parse("-J"), "-J");
}

TEST_F(DebugSwitches, end_the_interpreter_when_they_are_wrong)
{
    // In turn: a reversed range, a character behind it, no level, two digits without a range, no
    // digit, a level above 31, and a range without its end.
    for (const char *text : {"-DV12:9", "-DV9:1x", "-DV", "-DV12", "-DVx", "-DV0:32", "-DV1:"}) {
        console.clear();
        EXPECT_THROW(parse(text), interpreter_stopped) << text;
        EXPECT_THAT(console, HasSubstr("Bad debug mask, range, or number specified\n")) << text;
    }
    for (const char *text : {"-D?", "-W?"}) {
        console.clear();
        EXPECT_THROW(parse(text), interpreter_stopped) << text;
        EXPECT_THAT(console, HasSubstr("Unknown debug subsystem '?' specified\n")) << text;
    }
}

TEST_F(DebugSwitches, silence_the_assertions_of_a_module)
{
    parse("-WV");
    EXPECT_THAT(console, HasSubstr("Suppressing warning for sub sys " + std::to_string(DBGPCL)));
    console.clear();
    // Silencing takes away the message, not the stop.
    EXPECT_THROW(DBGassertFor(DBGPCL, 1 + 1 == 3), interpreter_stopped);
    EXPECT_THAT(console, Not(HasSubstr("Assert failed")));
    EXPECT_THAT(console, HasSubstr("Fatal at line"));

    console.clear();
    // Plain assertions use the flag of DBG, which "-WV" left on. The expected text quotes the
    // condition and its spacing.
    EXPECT_THROW(DBGassert(1 + 1 == 3), interpreter_stopped);
    EXPECT_THAT(console, HasSubstr("Assert failed: \"1 + 1 == 3\" ../runtime/debug/dbg_test.cpp:"));
}

TEST_F(DebugSwitches, move_one_end_of_a_range)
{
    DBGsetRange(DBGPCL, 4, 9);
    // Levels 4 to 6 are 0x70. The next call goes below 4, so only level 2 remains.
    EXPECT_EQ(DBGsetHigh('V', 6), 0x70u);
    EXPECT_EQ(DBGsetHigh('V', 2), 0x4u);
    DBGsetRange(DBGPCL, 4, 9);
    DBGsetLow('V', 8);
    EXPECT_EQ(DBGmask(DBGPCL), 0x300u);
}

TEST_F(DebugSwitches, know_only_their_modules)
{
    // No module has the letter 'L', and DBGMAX itself is no module.
    EXPECT_EQ(DBGmoduleOfLetter('L'), DBGMAX);
    EXPECT_THROW(DBGsetRange(DBGMAX, 0, 1), interpreter_stopped);
}

}  // namespace
