#include "common/base/big_buffer/big_buffer.h"

#include "common/base/memory/mlimiter.h"
#include "testing/board_fixture.h"

class BigBuffers : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        mlimiter_start(print);
    }

    mlimiter_t *print = mlimiter_by_name("print");
};

TEST_F(BigBuffers, are_charged_to_print_and_lie_on_cache_lines)
{
    BigBuffer *buffer = big_buffer_malloc(nullptr, 100000);
    ASSERT_TRUE(buffer);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(buffer->data) % cpu_cache_line_size, 0u);
    EXPECT_EQ(buffer->datalen, 100000);
    EXPECT_GT(print->current, 100000u);

    ATLISTENTRY queue;
    ATInitList(&queue);
    ATInsertTailList(&queue, &buffer->listNode);
    EXPECT_HALT(big_buffer_free(buffer), "bigBuffer->listNode.prevEntry == 0");
    ATRemoveEntryList(&buffer->listNode);
    EXPECT_EQ(big_buffer_free(buffer), 0);
    EXPECT_EQ(print->current, 0u);
}

TEST_F(BigBuffers, leave_nothing_behind_when_the_budget_is_short)
{
    mlimiter_t *fax = mlimiter_by_name("fax");
    mlimiter_init(fax, 0, 64 * 1024);
    mlimiter_start(fax);
    EXPECT_EQ(big_buffer_malloc(fax, 64 * 1024), nullptr);
    EXPECT_EQ(fax->current, 0u);
}

TEST_F(BigBuffers, wrap_what_exists)
{
    mlimiter_t *system = mlimiter_by_name("syslimiter");
    EXPECT_EQ(big_buffer_free(big_buffer_create(nullptr, 0)), 0);
    EXPECT_EQ(big_buffer_free(big_buffer_create(mem_malloc(10), 10)), 0);
    EXPECT_EQ(big_buffer_default_free(nullptr), 0);
    EXPECT_EQ(system->current, 0u);
}
