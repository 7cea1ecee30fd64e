// cdma_cmd.cpp: the "cdma" command, whose test copies a long chain of short pieces.
#include <cstddef>
#include <cstring>
#include <strings.h>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/devices/cdma/cdma_channels.h"
#include "common/devices/config/hwconfig.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t descriptors = 500;
constexpr std::uint32_t room_each = 10;  // words, more than the test writes
constexpr std::uint32_t words_each = 3;
constexpr std::uint32_t words = descriptors * words_each;
// This is 20000 bytes, of which the chain writes the first 6000.
constexpr std::uint32_t buffer_bytes = descriptors * room_each * sizeof(std::uint32_t);
constexpr int rounds = 4;
constexpr std::uint32_t slice_ticks = 2;

tx_semaphore chain_test_semaphore;
cdma_handle_t chain_test_channel = nullptr;

// Word n of the destination is to receive the value n, so the check needs no second buffer. The
// first descriptor writes 0, 1, 2 to words 0 to 2, and the second writes 3, 4, 5 to the next
// three.
cdma_chain_t *create_chain(std::uint32_t *destination)
{
    cdma_chain_t *chain = CdmaChainCreate(descriptors, room_each);
    for (std::uint32_t word = 0; word < words; word += words_each) {
        // This array lasts for one pass of the loop, which is enough because the chain keeps a
        // copy.
        const std::uint32_t values[words_each] = {word, word + 1, word + 2};
        CdmaChainAddDescriptor(chain, bus_address(destination + word), values, words_each);
    }
    return chain;
}

void run_chain(const cdma_chain_t *chain)
{
    // This runs in interrupt context, so it does no more than wake the waiting thread.
    auto give = [](void *semaphore, std::uint32_t) {
        tx_semaphore_put(*static_cast<tx_semaphore *>(semaphore));
    };
    CdmaChainTransfer(chain_test_channel, chain, CDMA_NO_PERIPHERAL, give, &chain_test_semaphore);
    // The count starts at 1 for the slice in which the wait succeeds, so the time printed is
    // rounded up: a chain that ends in the third slice is reported as 6 ticks.
    std::uint32_t slices = 1;
    while (tx_semaphore_get(chain_test_semaphore, slice_ticks) != TX_SUCCESS)
        ++slices;
    dbg_printf("cdma chain done %d\n", slices * slice_ticks);
}

unsigned count_failures(const std::uint32_t *destination)
{
    unsigned failures = 0;
    for (std::uint32_t index = 0; index < words; ++index) {
        if (destination[index] == index)
            continue;
        dbg_printf("chain dma fail %x %x\n", destination[index], index);
        ++failures;
    }
    return failures;
}

void test_chain()
{
    dbg_printf("cdma chain test enter\n");
    tx_semaphore_create(chain_test_semaphore, "chain_test_semaphore", 0);
    DBG_ASSERT(OK == CdmaOpen(CDMA_FIND_CHANNEL, &chain_test_channel));
    auto *destination = static_cast<std::uint32_t *>(
        mem_malloc_uncached(nullptr, buffer_bytes, mem_natural_align, __FILE__, __LINE__));
    DBG_ASSERT(destination != NULL);
    cdma_chain_t *chain = create_chain(destination);

    unsigned failures = 0;
    // The same chain is started again in each round. The first bad round ends the loop, so the
    // number printed at the end is that of one round and not a sum.
    for (int round = 0; round < rounds && failures == 0; ++round) {
        // Each word becomes 0xCDCDCDCD, which is none of the expected values 0 to 1499. Without
        // this, the results of the round before would pass for new ones.
        std::memset(destination, 0xCD, words * sizeof *destination);
        run_chain(chain);
        failures = count_failures(destination);
    }
    CdmaClose(chain_test_channel);
    tx_semaphore_delete(chain_test_semaphore);
    CdmaChainFree(chain);
    mem_free(destination);
    dbg_printf("cdma chain test exit fail cnt = %d\n", failures);
}

// The result is CMD_OK in every case, even when the test finds wrong words or the argument is
// unknown; only the console tells the difference.
int run_cdma(int argc, char **argv)
{
    if (argc < 2)
        dbg_printf("Supported commands:\n'cdma chain' - runs cdma chain tests\n");
    else if (strcasecmp(argv[1], "chain") == 0)
        test_chain();
    else
        dbg_printf("Unsupported command\n");
    return CMD_OK;
}

}  // namespace

void cdma_cmd_init()
{
    int i_res = cmd_register("cdma", "Test the DMA controller", nullptr, nullptr, run_cdma);
    DBG_ASSERT_VALUE(CMD_OK == i_res, i_res);
}
