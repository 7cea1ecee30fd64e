/*
 * Tests the memory pool, the fatal exits, the command line switches, the debug usage and the event
 * names. Tests that need a host run in the Bios fixture, whose constructor calls BIOSPrologue()
 * and so clears the pool size and the fatal flag left by an earlier test. They swap single host
 * operations where needed and read what was printed from `console`.
 */
#include "interpreter/runtime/bios/bios.h"

#include "interpreter/host/testing.h"
#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

using testing::HasSubstr;

class Bios : public hosted_test {
protected:
    Bios() { BIOSPrologue(); }
};

TEST_F(Bios, takes_its_memory_once_and_on_whole_blocks)
{
    constexpr std::size_t granted = 8 << 20;
    // This is 0x39, or 57 bytes: 0x1007 lies 7 past the boundary at 0x1000.
    constexpr std::size_t skipped = 0x1040 - 0x1007;  // up to a multiple of 64
    HostOperations operations = host();
    // The address is made up; BIOSMemAlloc() calculates with it but never reads or writes there.
    // The lambda needs no capture, as `granted` is a constant.
    operations.INFgetJuxheap = [](void **base, std::size_t *size) {
        *base = reinterpret_cast<void *>(0x1007);
        *size = granted;
    };
    hostInstall(operations);
    void *base;
    std::size_t size;
    ASSERT_EQ(BIOSMemAlloc(&base, &size), 1);
    EXPECT_EQ(base, reinterpret_cast<void *>(0x1040));
    EXPECT_EQ(size, granted - skipped);
    // The pool is already taken, so this call fails without asking the host again, and the size
    // stays as it was.
    EXPECT_EQ(BIOSMemAlloc(&base, &size), 0);
    EXPECT_EQ(BIOSMemSize(), granted - skipped);
}

TEST_F(Bios, reports_a_host_without_memory)
{
    HostOperations operations = host();
    operations.INFgetJuxheap = [](void **base, std::size_t *) { *base = nullptr; };
    hostInstall(operations);
    void *base;
    std::size_t size;
    EXPECT_EQ(BIOSMemAlloc(&base, &size), 0);
    // The 72 MiB that the interpreter asks for.
    EXPECT_THAT(console, HasSubstr("cannot allocate 75497472 (0x4800000) bytes"));
}

// The host's thread must stop, also when a second fatal error comes on the way out.
TEST_F(Bios, stops_the_host_after_a_fatal_error)
{
    console.clear();
    EXPECT_THROW(BIOSResetNVRAM(), interpreter_stopped);
    EXPECT_EQ(console, "BIOSResetNVRAM: called\nBIOSRestart: not supported\n"
                       "BIOSFatal: Terminating execution\nBIOSExit!\n");
    // The exception left BIOSExit() but not the fatal state, so the next fatal error counts as
    // recursive.
    console.clear();
    EXPECT_THROW(BIOSFatal(), interpreter_stopped);
    EXPECT_EQ(console, "BIOSFatal: recursive BIOSFatal()!!!!!!!!\nBIOSExit!\n");
}

TEST(Switches, are_found_and_emptied)
{
    char program[] = "-T1", first[] = "-T3", second[] = "-T5", third[] = "-J";
    char *argv[] = {program, first, second, third};
    const char *text = nullptr;
    // With a count of 1 there is just the program's name, which is skipped although it begins with
    // the prefix.
    EXPECT_EQ(optFindPrefix(1, argv, &text, "-T"), 0);
    EXPECT_EQ(optFindPrefix(4, argv, &text, "-T"), 1);
    // Both "-T3" and "-T5" match; the later one wins.
    EXPECT_STREQ(text, "5");
    // An exact search doesn't accept "-T3" or "-T5" for "-T".
    EXPECT_EQ(optFindExact(4, argv, "-T"), 0);
    EXPECT_EQ(optFindExact(4, argv, "-J"), 1);
    optRemovePrefix(4, argv, "-T");
    EXPECT_STREQ(program, "-T1");
    for (const char *emptied : {first, second, third})
        EXPECT_STREQ(emptied, "");
}

TEST_F(Bios, lists_the_debug_modules_in_two_columns)
{
    dbgUsage();
    EXPECT_THAT(console, HasSubstr("   -DA    Debug               -Dd    Output Driver     \n"));
    EXPECT_THAT(console, HasSubstr("   -DZ    BIOS                -D6    Font Fusion       \n"
                                   "   -Db    Buffer Manager\n\n"));
}

TEST(EngineEvents, have_names)
{
    EXPECT_STREQ(BIOSEngineEventName(100), "ENGINE_READY");
    EXPECT_STREQ(BIOSEngineEventName(150), "ENGSELFTESTING");
    EXPECT_STREQ(BIOSEngineEventName(99), "Unknown event 99");
    // The table has 52 names from code 100 on, so 151 is the last known code and 152 the first
    // unknown one.
    EXPECT_STREQ(BIOSEngineEventName(152), "Unknown event 152");
}

}  // namespace
