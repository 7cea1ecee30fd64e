/*
 * Drives the UART's registers as a driver would, while the far end sends, and checks what clearing
 * the FIFOs leaves behind. Both tests first set RTS, without which no byte arrives.
 */
#include "kits/board/bus.h"
#include "testing/board_fixture.h"

namespace {

constexpr std::uint32_t port = 0xFD061000;  // of board.serial(1)
constexpr std::uint32_t interrupt_enable = port + 0x04, interrupt_ident = port + 0x08,
                        fifo_control = port + 0x08, modem_control = port + 0x10,
                        receive_level = port + 0x84;
constexpr std::uint32_t received_interrupt = 1, no_interrupt = 1;
constexpr std::uint32_t request_to_send = 2;
constexpr std::uint32_t clear_both_fifos = 7;  // and keep them enabled
constexpr std::uint32_t fifo_depth = 64;

class UartModel : public board_test {};

}  // namespace

// A driver that got a time-out here would look for its bytes for ever.
TEST_F(UartModel, forgets_the_time_out_of_bytes_that_were_cleared)
{
    bus_write32(modem_control, request_to_send);
    bus_write32(interrupt_enable, received_interrupt);
    // At 83.2 us a byte, the fifth arrives after 416 us and the time-out follows four byte times
    // later, at about 749 us. So 600 us lies between the two.
    for (auto time : {600us, 10'000us}) {  // before their time-out, and after it
        board.serial(1).send("bytes");
        board.run_for(time);
        bus_write32(fifo_control, clear_both_fifos);
        board.run_for(10ms);
        EXPECT_EQ(bus_read32(interrupt_ident), no_interrupt);
    }
}

TEST_F(UartModel, takes_more_when_its_full_fifo_is_cleared)
{
    constexpr std::uint32_t sent = 100;
    bus_write32(modem_control, request_to_send);
    board.serial(1).send(std::string(sent, 'x'));
    board.run_for(100ms);
    bus_write32(fifo_control, clear_both_fifos);
    board.run_for(100ms);
    // The first 64 bytes filled the FIFO and were cleared; the other 36 had waited at the far end.
    EXPECT_EQ(bus_read32(receive_level), sent - fifo_depth);
}
