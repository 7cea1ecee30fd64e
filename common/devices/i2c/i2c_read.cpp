// i2c_read.cpp: short reads are polled, longer ones use the central DMA.
#include <algorithm>
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/i2c/i2c_controller.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

// Wide enough for the fill level of a polled read, which is at most i2c_fifo_bytes.
constexpr std::uint32_t rxflr_level = 0xF;
// Together with most_polls this allows about one second.
constexpr std::uint32_t poll_usec = 100;
constexpr int most_polls = 10'000;

// The controller's requests to the DMA.
constexpr std::uint32_t receive_peripheral = 10;
constexpr std::uint32_t transmit_peripheral = 11;

// The data register is 16 bits wide for commands, and gives 8 bits.
constexpr cdma_config_t receive_config = {.source_burst = cdma_short_burst,
                                          .destination_burst = cdma_long_burst,
                                          .source_width = cdma_1_byte,
                                          .destination_width = cdma_4_bytes,
                                          .source_endian = cdma_little_endian,
                                          .destination_endian = cdma_little_endian,
                                          .flow_control = cdma_peripheral_to_memory,
                                          .source_peripheral = receive_peripheral,
                                          .destination_increment = 1};
// Memory is read in words of 4 bytes, each holding two commands, and written to the data register
// 2 bytes at a time.
constexpr cdma_config_t transmit_config = {.source_burst = cdma_long_burst,
                                           .destination_burst = cdma_short_burst,
                                           .source_width = cdma_4_bytes,
                                           .destination_width = cdma_2_bytes,
                                           .source_endian = cdma_little_endian,
                                           .destination_endian = cdma_little_endian,
                                           .flow_control = cdma_memory_to_peripheral,
                                           .destination_peripheral = transmit_peripheral,
                                           .source_increment = 1};
constexpr std::uint32_t dma_both_ways = 3;
constexpr std::uint32_t dma_level = 2;
// Limits the sending of the commands and then, separately, the wait for the last bytes.
constexpr std::uint32_t dma_ticks = 600;

// How the log tells the two ways of reading apart.
struct read_way {
    const char *prefix;
    int number;
};
constexpr read_way polled = {"", 1};
constexpr read_way by_dma = {"I2C: ", 2};

// Whether the transfer succeeded. Logs the reason if not.
bool check_result(const read_way &way, i2c_place place, std::uint32_t length, bool all_came)
{
    int status = all_came ? 0 : -1;
    // The raw register is needed because i2cInit() masks the controller's interrupts, and reads
    // never unmask them. An abort fails the read even if all bytes came, and explains a missing
    // answer better than the timeout does, so it is checked first. The flags stay set until the
    // next i2c_begin() clears them.
    std::uint32_t interrupts = i2c_read_register(IC_RAW_INTR_STAT);
    if (interrupts & int_abort) {
        LOG_LINE(devices_log_id, LOG_ERR,
                 "%sI2C Abort (%d): Status = %d, Addr = %d, Len = %d, currCount = %d, "
                 "Exiting Read, returning FAIL\n",
                 way.prefix, way.number, status, place.value_or(0), length, 0);
        LOG_LINE(devices_log_id, LOG_ERR, "%sI2C_RAW_INTR_STAT = 0x%x\n", way.prefix, interrupts);
        LOG_LINE(devices_log_id, LOG_ERR, "%sI2C_TX_ABRT_SOURCE = 0x%x\n", way.prefix,
                 i2c_read_register(IC_TX_ABRT_SOURCE));
        return false;
    }
    if (!all_came)
        LOG_LINE(devices_log_id, LOG_ERR, "%sI2C ERROR (%d): Exiting Read with bad status 0x%X\n",
                 way.prefix, way.number, status);
    return all_came;
}

bool read_polled(const i2c_handle_t &i2c, std::uint8_t *Dest, i2c_place place, std::uint32_t length)
{
    i2c_begin(i2c, place);
    {
        irq_guard masked;  // the FIFO must not run empty, which would end the transfer
        i2c_send_place(i2c, place);
        // One command fetches one byte, and the last also ends the transfer: length 3 sends 0x100,
        // 0x100, 0x300. There is no check for room, since read() passes at most i2c_fifo_bytes
        // here.
        for (std::uint32_t left = length; left > 0; --left)
            i2c_write_register(IC_DATA_CMD, cmd_read | (left == 1 ? cmd_stop : 0));
    }
    bool all_came = i2c_await(IC_RXFLR, rxflr_level, length, poll_usec, most_polls);
    if (!check_result(polled, place, length, all_came))
        return false;
    // Each read of the data register takes the next byte out of the FIFO. It happens only after
    // the check, so a failed polled read leaves Dest untouched.
    std::generate_n(Dest, length,
                    [] { return static_cast<std::uint8_t>(i2c_read_register(IC_DATA_CMD)); });
    return true;
}

// --- by DMA: one channel sends a read command for each byte, the other fetches the bytes

class dma_channel {
public:
    // Holds a DMA channel for the length of one transfer. The destructor gives it back on success
    // and failure alike; copying is forbidden because two owners would close the same channel
    // twice.
    explicit dma_channel(const cdma_config_t &config)
    {
        int status = CdmaOpen(CDMA_FIND_CHANNEL, &handle_);
        DBG_ASSERT(status == OK);
        CdmaSetConfig(handle_, &config);
    }
    ~dma_channel() { CdmaClose(handle_); }
    dma_channel(const dma_channel &) = delete;
    dma_channel &operator=(const dma_channel &) = delete;

    cdma_handle_t get() const { return handle_; }

private:
    cdma_handle_t handle_ = nullptr;
};

// Builds one 16-bit command for each byte to read. Length must not be 0, as the last element gets
// the stop bit; read() sees to that.
mem_owner<std::uint16_t> make_read_commands(std::uint32_t length)
{
    auto *cmd_ptr = static_cast<std::uint16_t *>(
        mem_malloc_for_dma(mem_system, length * sizeof(std::uint16_t)));
    DBG_ASSERT(cmd_ptr != NULL);
    std::fill_n(cmd_ptr, length, cmd_read);
    cmd_ptr[length - 1] |= cmd_stop;
    return mem_owner<std::uint16_t>{cmd_ptr};
}

// Runs when the receiving channel is done, and wakes the thread that waits in read_by_dma().
void signal_completion(void *, std::uint32_t)
{
    tx_semaphore_put(i2cintsync);
}

bool read_by_dma(const i2c_handle_t &i2c, std::uint8_t *Dest, i2c_place place, std::uint32_t length)
{
    // Declared before the channels, so it is destroyed after them: the commands stay in memory
    // until the sending channel is closed.
    mem_owner<std::uint16_t> commands = make_read_commands(length);
    dma_channel receive{receive_config}, transmit{transmit_config};
    i2c_begin(i2c, place);
    i2c_write_register(IC_DMA_TDLR, dma_level);
    i2c_write_register(IC_DMA_RDLR, dma_level);
    i2c_write_register(IC_DMA_CR, dma_both_ways);
    // The address has to enter the FIFO before the DMA adds the read commands behind it.
    i2c_send_place(i2c, place);

    std::uint32_t data = i2c_register_address(IC_DATA_CMD);
    // Receiving starts before sending, so that a destination is ready when the first command
    // brings in a byte.
    int status =
        CdmaTransfer(receive.get(), data, bus_address(Dest), length, 0, signal_completion, nullptr);
    DBG_ASSERT_VALUE(status > 0, status);
    int sent = CdmaTransfer(transmit.get(), bus_address(commands.get()), data,
                            length * sizeof(std::uint16_t), dma_ticks, nullptr, nullptr);
    // If the commands weren't sent, there is no point in waiting for data. A halt that fails means
    // that the transfer may have ended meanwhile; taking its signal without waiting then also
    // returns the semaphore to 0, so the next read can't mistake it for its own.
    bool all_came = sent > 0 && tx_semaphore_get(i2cintsync, dma_ticks) == TX_SUCCESS;
    // Nothing may write to the buffer once the caller has it back.
    if (!all_came && CdmaTransferHalt(receive.get()) != OK)
        all_came = tx_semaphore_get(i2cintsync, TX_NO_WAIT) == TX_SUCCESS;  // just in time
    return check_result(by_dma, place, length, all_came);
}

int read(i2c_handle_t *i2c, void *Dest, i2c_place place, std::uint32_t length)
{
    DBG_ASSERT(Dest != NULL);
    DBG_ASSERT(i2c != NULL);
    // Returns before taking the mutex or touching the controller.
    if (length == 0)
        return 0;
    // Held for the whole transfer, since the controller and the completion semaphore serve one
    // transfer at a time.
    mutex_guard guard{i2cMutex};
    auto *bytes = static_cast<std::uint8_t *>(Dest);
    // 4 bytes are still polled, 5 go by DMA.
    bool done = length > i2c_fifo_bytes ? read_by_dma(*i2c, bytes, place, length)
                                        : read_polled(*i2c, bytes, place, length);
    return done ? static_cast<int>(length) : -1;
}

}  // namespace

int i2c_read_addr(i2c_handle_t *i2c, void *Dest, std::uint64_t address, std::uint32_t length)
{
    // Only the low bits of the address reach the memory: 16 with two-byte addresses, otherwise 8
    // and the three in the device address.
    return read(i2c, Dest, static_cast<std::uint32_t>(address), length);
}

int i2c_read(i2c_handle_t *i2c, void *Dest, std::uint32_t length)
{
    // The empty place means "go on from there", which differs from address 0.
    return read(i2c, Dest, {}, length);
}
