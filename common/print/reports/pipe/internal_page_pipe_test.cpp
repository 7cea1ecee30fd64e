#include "common/print/reports/pipe/internal_page_pipe.h"

#include <string>

#include "common/base/memory/memory.h"
#include "common/system/pipes/port_fixture.h"
#include "testing/board_test.h"

class InternalPagePipe : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        internal_page_pipe_init();
    }

    static void write(std::uint32_t size, char ch)
    {
        EXPECT_EQ(internal_page_pipe_write(std::string(size, ch).data(), size), 1);
    }

    int read(std::uint32_t length)
    {
        data.assign(length, '\0');
        return port.read(port.context, data.data(), length, 0);
    }

    std::string data;
};

TEST_F(InternalPagePipe, yields_what_was_written_and_then_its_end)
{
    write(3000, 'a');
    EXPECT_EQ(read(100), 0) << "only full buffers can be read before the end";
    write(3000, 'b');
    EXPECT_EQ(connections, 0);
    EXPECT_EQ(read(4096), 3000) << "writes aren't split";
    EXPECT_EQ(read(4096), 0);

    internal_page_pipe_close();
    EXPECT_EQ(connections, 1);
    EXPECT_EQ(read(2990), 2990);
    EXPECT_EQ(read(100), 10);
    EXPECT_EQ(data.substr(0, 10), "bbbbbbbbbb");
    EXPECT_EQ(read(100), -1);
}

TEST_F(InternalPagePipe, pauses_where_a_read_ends_with_a_buffer)
{
    write(4096, 'a');
    write(4096, 'b');
    internal_page_pipe_close();
    EXPECT_EQ(read(4096), 4096);
    EXPECT_EQ(read(4096), 0);
    EXPECT_EQ(read(4096), 4096);
    EXPECT_EQ(data[0], 'b');
    EXPECT_EQ(read(4096), -1);
}

TEST_F(InternalPagePipe, serves_the_connection_manager)
{
    EXPECT_EQ(port.ioctl(port.context, pipe_port_id, nullptr), 4);
    EXPECT_EQ(port.ioctl(port.context, pipe_finished, nullptr), 0);
    EXPECT_EQ(port.write(port.context, mem_malloc(9), 9, 0), 9);
    EXPECT_HALT(write(BUFFER_SIZE + 1, 'x'), "BUFFER_SIZE >= data_size");
}
