/*
 * Sends command lines to the shell and compares the printed answers, and in places the heap's free
 * size or a word in memory, with what is expected. SetUp brings up the board, then the shell, then
 * registers the memory commands, so a test can call run_command at once. Shell variables carry
 * values between lines: what one command gives or the test sets is the argument of a later one.
 */
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

using testing::HasSubstr;
using testing::Not;

class MemoryCommands : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        mem_api_init();
    }
};

TEST_F(MemoryCommands, allocate_and_free)
{
    run_command("memory sysmem");  // the first command makes the command context
    std::uint32_t free_before = mem_get_free_size();
    std::string answer = run_command("set block [memory alloc 1]");
    EXPECT_THAT(answer, HasSubstr("Allocated 1048576 bytes of memory @ "));
    // Strictly more than 1 MiB is gone, since the block's own overhead comes out of the heap too.
    EXPECT_LT(mem_get_free_size(), free_before - 1024 * 1024);
    EXPECT_THAT(run_command("memory free $block"), HasSubstr("freed pointer "));
    EXPECT_EQ(mem_get_free_size(), free_before);
    // 4095 MiB still fit in 32 bits of bytes, so the heap is asked and refuses; 4097 MiB would
    // wrap round to 1 MiB and must be turned away before that.
    EXPECT_THAT(run_command("memory alloc 4095"), HasSubstr("failed to allocate 4293918720 bytes"));
    EXPECT_THAT(run_command("memory alloc 4097"), HasSubstr("Usage")) << "over 32 bits of bytes";
    EXPECT_THAT(run_command("memory free 0"), HasSubstr("failed to free NULL pointer!"));
}

TEST_F(MemoryCommands, list_blocks_that_were_logged)
{
    // Taken before the log is switched on and freed afterwards, so the log meets a free whose
    // allocation it has not seen.
    void *unknown = mem_malloc(10);
    run_command("memory logshow 1");
    // The log keeps the end of the path, and 16 bits of the line's number.
    void *block =
        mem_malloc_limited(nullptr, 1234, 8, "a/path/that/is/longer/than/the/room.cpp", 70000);
    mem_free(unknown);
    // 70000 - 65536 = 4464 is the line number left in 16 bits.
    std::string answer = run_command("memory logshow");
    EXPECT_THAT(answer, HasSubstr("len:  1234 file:/longer/than/the/room.cpp line:4464\n"));
    mem_free(block);
    EXPECT_THAT(run_command("memory logshow"), Not(HasSubstr("len:  1234")));
    EXPECT_THAT(run_command("memory logshow on"), HasSubstr("Usage")) << "the log stays on";
    mem_owner<std::uint32_t> object{new (mem_system) std::uint32_t};
    EXPECT_THAT(run_command("memory logshow"), HasSubstr("memory_commands_test.cpp line:"));
}

struct answer_case {
    const char *line;
    const char *answer;
};

TEST_F(MemoryCommands, judge_their_arguments)
{
    static std::uint32_t word = 0x64636261;  // "abcd"
    std::string address = std::to_string(reinterpret_cast<std::uintptr_t>(&word));
    // The cases run in this order on one shared word: peek must see its bytes, lowest first,
    // before a poke changes them.
    const answer_case cases[] = {
        {"memory dump html", "Invalid limiter argument supplied (html)"},
        {"memory dump 10", "Dumping uncached limiter/heap"},  // as 1: only the first digit counts
        {"memory dump 0 4", "Usage"},
        {"memory dump scan", "Using limiter scan"},
        {"memory ualloc 3", "Allocated 3072 bytes of uncached memory"},
        {"memory ualloc 4", "Allocated 4096 bytes of uncached memory"},
        {"peek 0x1001 4 2", "is not properly aligned for access of word size 2"},
        {"peek 0x1000 4 3", "Word size must be 1, 2, or 4 (not 3)"},
        {"peek $word 4", "61 62 63 64 "},
        {"poke $word 0x12345678", "12345678"},
        {"poke $word 0 1", "00"},
        {"peek 0xFF20000C 1 4", "ff20000c: 02000000"},  // the size of the RAM
    };
    run_command(("set word " + address).c_str());
    for (const answer_case &each : cases)
        EXPECT_THAT(run_command(each.line), HasSubstr(each.answer)) << each.line;
    // The second poke had word size 1, so it cleared just the lowest byte of 0x12345678.
    EXPECT_EQ(word, 0x12345600u);
}

// Looks only for the usage text; what the reports print is not compared.
TEST_F(MemoryCommands, run_every_report)
{
    for (const char *line :
         {"memory sysmem", "memory sysmem all", "memory mallinfo", "memory limit", "memory relevel",
          "memory mstateinfo", "memory smallbins", "memory treebins 1", "memory test base",
          "memory test lim", "memory test cpp"})
        EXPECT_THAT(run_command(line), Not(HasSubstr("Usage"))) << line;
}
