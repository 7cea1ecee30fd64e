#include "common/base/debug/memlog.h"

#include <cstdio>
#include <vector>

#include "common/base/debug/console_fixture.h"
#include "common/base/debug/logger.h"
#include "testing/loopback.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

class MemoryLog : public console_test {
protected:
    void SetUp() override
    {
        console_test::SetUp();
        logger_init();
        logger_cmd_init();
    }

    std::string dump()
    {
        logger_memlog_dump();
        return shown();
    }
};

TEST_F(MemoryLog, numbers_records_and_measures_the_time_between)
{
    logger_memlog_printf("one\n");
    board.run_for(5ms);
    logger_memlog_printf("%s", "two\n");
    unsigned first, second, pause_usec;
    ASSERT_EQ(std::sscanf(dump().c_str(), "Dumping %*x to %*x\n %u %*u one\n %u %u two\n", &first,
                          &second, &pause_usec),
              3);
    EXPECT_EQ(first, 0u);
    EXPECT_EQ(second, 1u);
    EXPECT_NEAR(pause_usec, 5000, 100);

    run("slog clr");
    EXPECT_THAT(dump(), Not(HasSubstr("one")));
}

TEST_F(MemoryLog, keeps_128_characters_of_a_text)
{
    logger_memlog_printf("%s", std::string(200, 'a').c_str());
    logger_memlog_printf("next\n");
    EXPECT_THAT(dump(), HasSubstr(" " + std::string(128, 'a') + "     1 "));
    EXPECT_HALT(logger_memlog_printf("%s", std::string(256, 'a').c_str()),
                "Assert: \"cnt < MIN_BUFFER_MARGIN\"");
}

TEST_F(MemoryLog, replaces_the_oldest_records_when_it_is_full)
{
    // The log has room for some 3590 of these. So the last 2800 or so have begun it anew, and
    // behind them lies the end of those before.
    const std::string old(127, 'x');
    for (int i = 0; i < 10000; ++i)
        logger_memlog_printf("%s\n", old.c_str());
    for (int i = 0; i < 3; ++i)
        logger_memlog_printf("new\n");

    std::string text = dump();
    EXPECT_THAT(text, HasSubstr("x\nDumped 0x"));
    EXPECT_LT(text.find("  6500 "), text.find("\nDumped 0x"));
    EXPECT_LT(text.find("\nDumping 0x"), text.find("  9999 "));
    EXPECT_THAT(text, EndsWith(" new\n"));
    EXPECT_EQ(text.find("   100 "), text.npos);
}

TEST_F(MemoryLog, is_sent_to_an_address)
{
    start_loopback();
    logger_memlog_printf("one\n");
    logger_memlog_printf("two\n");
    EXPECT_THAT(run("slog ip 300.1.1.1"), HasSubstr("ERROR: invalid ip address: 300.1.1.1\n"));
    EXPECT_THAT(run("slog ip 127.0.0.1"), HasSubstr("ERROR: connect() failed: "));

    test_socket listener = test_socket::listen(50310);
    EXPECT_THAT(run("slog ip 127.0.0.1"), HasSubstr("ipdump socket opened...sending...done\n"));

    std::string received = listener.accept().read_to_end();
    EXPECT_THAT(received, testing::MatchesRegex(" +0 +[0-9]+ one\n +1 +[0-9]+ two\n"));
}

// Blocks as the memory manager lists them: see memlog_filter.h.
void log_blocks()
{
    logger_memlog_printf("+++ %08x %20s %5d %5d %8d\n", 0x60001000, "tray.cpp", 10, 7, 512);
    logger_memlog_printf("--- %08x %08x %08x %d\n", 0x60002000, 0, 0, 64);
    logger_memlog_printf("+++ %08x %20s %5d %5d %8d\n", 0x60003000, "jpeg.cpp", 20, 9, 16777216);
    logger_memlog_printf("--- %08x %08x %08x %d\n", 0x60004000, 0, 0, 32);
    logger_memlog_printf("+++ %08x %20s %5d %5d %8d\n", 0x60005000, "tray.cpp", 30, 8, 4096);
    logger_memlog_printf("an ordinary line\n");
}

TEST_F(MemoryLog, filters_the_lines_of_memory_blocks)
{
    log_blocks();
    struct {
        const char *command;
        std::vector<const char *> blocks;  // in the order in which they are printed
    } cases[] = {
        {"slogmem size 1000", {"60003000", "60005000"}},
        {"slogmem size 0x1001", {"60003000"}},
        {"slogmem time 8", {"60003000", "60005000"}},
        {"slogmem addfile tray", {"60001000", "60005000"}},
        {"slogmem free", {"60001000", "60002000", "60003000", "60003000", "60004000", "60005000"}},
    };
    for (const auto &[command, blocks] : cases) {
        run(command);
        std::string text = dump();
        std::vector<std::string> printed;
        for (auto at = text.find(" 6000"); at != text.npos; at = text.find(" 6000", at + 1))
            printed.push_back(text.substr(at + 1, 8));
        EXPECT_THAT(printed, testing::ElementsAreArray(blocks)) << command;
        EXPECT_THAT(text, EndsWith("an ordinary line\n"));
        run("slogmem all");
    }
    EXPECT_THAT(run("slogmem size 4KB"), HasSubstr("Usage"));
    EXPECT_THAT(dump(), HasSubstr("--- 60002000"));
}

}  // namespace
