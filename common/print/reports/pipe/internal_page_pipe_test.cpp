#include "common/print/reports/pipe/internal_page_pipe.h"

#include <optional>
#include <string>

#include "common/base/memory/memory.h"
#include "common/system/pipes/stand_in_parser.h"
#include "testing/board_fixture.h"

class InternalPagePipe : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        parser.emplace("aa");
        internal_page_pipe_init();
    }

    static void write(std::uint32_t size, char ch)
    {
        EXPECT_EQ(internal_page_pipe_write(std::string(size, ch).data(), size), 1);
    }

    std::optional<stand_in_parser> parser;
};

TEST_F(InternalPagePipe, yields_what_was_written_once_it_is_closed)
{
    // Writes that fill a buffer exactly, and writes that don't fit into the rest of one.
    for (std::uint32_t size : {BUFFER_SIZE, 3000u}) {
        // With BUFFER_SIZE each write fills a buffer of its own. With 3000 the second finds only
        // 1096 bytes free and starts a new one.
        write(size, 'a');
        write(size, 'b');
        // Written data alone doesn't bring the pipe to the parser.
        EXPECT_EQ(parser->wait_for_pipe(), nullptr);
        internal_page_pipe_close();
        IOReg *pipe = parser->wait_for_pipe();
        ASSERT_NE(pipe, nullptr);
        EXPECT_EQ(connmgr_get_current_port(), port_internal_page);
        // A parser's answer is freed, since nobody reads it.
        EXPECT_EQ(pipe->write(pipe, mem_malloc(9), 9), 9);
        // The second round uses the same pipe again, so it also checks that a finished stream
        // leaves nothing behind.
        EXPECT_EQ(parser->parse(pipe), std::string(size, 'a') + std::string(size, 'b'));
    }
}

TEST_F(InternalPagePipe, takes_no_write_larger_than_a_buffer)
{
    EXPECT_HALT(write(BUFFER_SIZE + 1, 'x'), "BUFFER_SIZE >= data_size");
}
