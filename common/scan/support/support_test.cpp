// support_test.cpp: rounding, semaphores, queues and memory of the scanner, its data store, and the
// pager.
#include <string>

#include "common/base/memory/mlimiter.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/support/notaheap.h"
#include "common/scan/support/pager.h"
#include "common/scan/support/safeint.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanmem.h"
#include "common/scan/support/scos.h"
#include "testing/board_fixture.h"

using testing::ElementsAre;

class ScanSupport : public board_test {};

TEST_F(ScanSupport, divides_to_the_nearest_integer)
{
    EXPECT_EQ(safeint_div_round(5, 2), 3u);
    EXPECT_EQ(safeint_div_round(4, 3), 1u);
    EXPECT_EQ(safeint_div_round_up(7, 4), 3u) << "rounded twice";
    EXPECT_EQ(safeint_div_round_up(5, 4), 2u);
    EXPECT_HALT(safeint_scale(INT32_MAX / 2, 2, 4), "value < LONG_MAX/numer");
}

TEST_F(ScanSupport, keeps_what_a_semaphore_of_the_same_name_counts)
{
    scos_sem first, second;
    scos_sem_init(first, "/same", 2);
    scos_sem_wait(first);
    scos_sem_init(second, "/same", 7);
    EXPECT_EQ(scos_sem_getvalue(second), 1u);
    EXPECT_EQ(scos_sem_trywait(second), SCANERR_NONE);
    EXPECT_EQ(scos_sem_trywait(first), SCANERR_BUSY);
}

TEST_F(ScanSupport, refuses_messages_for_a_full_queue)
{
    scos_mq queue;
    scos_mq_init(queue, "/few", 2);
    scan_msg_t message{.msgType = SMSG_CANCEL};
    EXPECT_EQ(scos_mq_recv_timeout(queue, message, 0), SCANERR_TIMEDOUT);
    EXPECT_EQ(scos_mq_send_nowait(queue, message), SCANERR_NONE);
    EXPECT_EQ(scos_mq_send(queue, message, 0), SCANERR_NONE);
    EXPECT_EQ(scos_mq_send_nowait(queue, message), SCANERR_QUEUE_FULL);
    EXPECT_EQ(scos_mq_send(queue, message, 30'000), SCANERR_QUEUE_FULL);
}

TEST_F(ScanSupport, gives_a_region_back_with_its_last_block)
{
    constexpr std::uint8_t rows = 1, table = 2;  // tags; behind the size stands the instance
    alignas(32) static std::uint8_t memory[1000];
    notaheap region;
    notaheap_init(region, memory, sizeof memory);
    void *first = notaheap_alloc(region, rows, 600, 0);
    void *second = notaheap_alloc(region, rows, 400, 1);
    EXPECT_EQ(first, memory);
    EXPECT_EQ(notaheap_alloc(region, table, 1, 0), nullptr);
    notaheap_free(region, rows, first, 600, 0);
    EXPECT_EQ(notaheap_alloc(region, table, 1, 0), nullptr);
    notaheap_free(region, rows, second, 400, 1);
    EXPECT_EQ(notaheap_alloc(region, table, 1000, 0), memory);
    EXPECT_HALT(notaheap_free(region, table, memory, 999, 0), "block->size_bytes == datalen");
}

// --- the data store

class ScanDataStore : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        ASSERT_EQ(scands_init(), SCANERR_NONE);
    }
};

TEST_F(ScanDataStore, keeps_numbers_by_their_whole_name)
{
    std::int32_t value = 5;
    EXPECT_EQ(scands_get("foo", value), SCANERR_NO_ENTRY);
    EXPECT_EQ(scands_get_or_default("foo", value, 7), SCANERR_NONE);
    EXPECT_EQ(value, 7);
    EXPECT_EQ(scands_set("foo", -3), SCANERR_NONE);
    EXPECT_EQ(scands_get("foo7", value), SCANERR_NO_ENTRY);
    EXPECT_EQ(scands_get("fo", value), SCANERR_NO_ENTRY);
    EXPECT_EQ(scands_get_or_default("foo", value, 7), SCANERR_NONE);
    EXPECT_EQ(value, -3);
    EXPECT_EQ(scands_delete("foo"), SCANERR_NONE);
    EXPECT_EQ(scands_delete("foo"), SCANERR_NO_ENTRY);
}

TEST_F(ScanDataStore, refuses_what_is_no_name)
{
    const std::string longest(32, 'a'), too_long(33, 'a');
    EXPECT_EQ(scands_set(longest.c_str(), 1), SCANERR_NONE);
    for (const char *name : {"", "0bad_name", "~foo?", "I do not exist", too_long.c_str()})
        EXPECT_EQ(scands_set(name, 1), SCANERR_INVALID_PARAM) << name;
    EXPECT_EQ(scands_set(nullptr, 1), SCANERR_INVALID_PARAM);
}

TEST_F(ScanDataStore, refuses_further_names_when_it_is_full)
{
    constexpr int most_names = 128;
    for (int i = 0; i < most_names; ++i)
        ASSERT_EQ(scands_set(("n" + std::to_string(i)).c_str(), i), SCANERR_NONE);
    EXPECT_EQ(scands_set("one_more", 1), SCANERR_NO_ENTRY);
    EXPECT_EQ(scands_set("n127", 1), SCANERR_NONE) << "a name that it has";
    EXPECT_EQ(scands_delete("n5"), SCANERR_NONE);
    EXPECT_EQ(scands_set("one_more", 1), SCANERR_NONE);
}

TEST_F(ScanDataStore, reuses_the_room_of_deleted_names)
{
    ASSERT_EQ(scands_set("kept", 1), SCANERR_NONE);
    for (int i = 0; i < 1000; ++i) {
        std::string name = "name" + std::to_string(i);
        ASSERT_EQ(scands_set(name.c_str(), i), SCANERR_NONE) << i;
        ASSERT_EQ(scands_delete(name.c_str()), SCANERR_NONE);
    }
    std::int32_t value = 0;
    EXPECT_EQ(scands_get("kept", value), SCANERR_NONE);
    EXPECT_EQ(value, 1);
}

// --- the pager

namespace {

struct {
    std::string pixels;
    std::vector<bool> last;
} paged;

// The test pages: grey rows of three pixels, padded to what the DMA takes.
constexpr std::uint32_t pixels_per_row = 3, padded_row = 32;

void keep(const scan_rows &rows)
{
    for (std::uint32_t row = 0; row < rows.rows; ++row)
        paged.pixels.append(reinterpret_cast<char *>(rows.data) + padded_row * row, pixels_per_row);
    paged.last.push_back(rows.last);
    mem_free(rows.data);
}

}  // namespace

class ScanPager : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        mlimiter_start(scanmem_limiter());
        pager_init(pager, "test", {.plane_data = keep});
    }

    // `buffers` are the numbers of rows that come together.
    void send_page(std::string_view pixels, std::initializer_list<std::uint32_t> buffers)
    {
        pager_scan_size(pager, {.padded_pixels = padded_row,
                                .pixels = pixels_per_row,
                                .rows = 5,
                                .bits_per_pixel = 8});
        pager_page_start(pager);
        for (std::uint32_t rows : buffers) {
            scan_rows made{.data = ice_dma_alloc(padded_row * rows),
                           .rows = rows,
                           .max_rows = rows,
                           .type = type};
            for (std::uint32_t row = 0; row < rows; ++row, pixels.remove_prefix(pixels_per_row))
                pixels.copy(reinterpret_cast<char *>(made.data) + padded_row * row, pixels_per_row);
            made.last = pixels.empty();
            pager_plane_data(pager, made);
        }
        pager_page_end(pager);
    }

    struct pager pager;
    scan_data_type type = SCAN_DATA_TYPE_MONO;
};

TEST_F(ScanPager, turns_every_second_page)
{
    ASSERT_EQ(pager_open(pager), SCANERR_NONE);
    send_page("abcdefghijklmno", {3, 2});
    EXPECT_EQ(std::exchange(paged.pixels, {}), "abcdefghijklmno");
    send_page("abcdefghijklmno", {3, 2});
    EXPECT_EQ(std::exchange(paged.pixels, {}), "onmlkjihgfedcba");
    EXPECT_THAT(paged.last, ElementsAre(false, true, false, true));
    pager_close(pager);
    send_page("abcdefghijklmno", {3, 2});
    EXPECT_EQ(paged.pixels, "abcdefghijklmno");
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}

TEST_F(ScanPager, spreads_the_greys_of_turned_pages)
{
    ASSERT_EQ(pager_open(pager), SCANERR_NONE);
    pager_set_option(pager, PAGER_EQUALISE, 1);
    send_page("dcbaaa", {2});
    paged.pixels.clear();
    send_page("dcbaaa", {2});
    // The three darkest pixels become black, and each further one a third of the way lighter.
    EXPECT_EQ(paged.pixels, std::string("\0\0\0\x55\xAA\xFF", 6));
    type = SCAN_DATA_TYPE_RED;
    send_page("dcbaaa", {2});
    paged.pixels.clear();
    send_page("dcbaaa", {2});
    EXPECT_EQ(paged.pixels, "aaabcd") << "colours stay";
}
