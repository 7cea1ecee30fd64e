#include "machine/board/plain_blocks.h"

namespace machine {
namespace {

constexpr plain_block blocks[] = {
    {0xF8000000, 0x1000},  // clock gates
    {0xF9800000, 0x0100},  // the video side's clocks
    {0xF9808000, 0x1000},  // the video side's reference clock
    {0xF9250000, 0x1000},  // the laser's outputs
    {0xF980B000, 0x1000},  // the pixel clock
    {0xFC102000, 0x1000},  // between the Ethernet MAC and its PHY
    {0xFD000000, 0x0120},  // chip identity and straps
    {0xFD000140, 0x0EC0},  // resets and pin latches
    {0xFD030000, 0x1000},  // the bus clock, as the chip's own loader wants to know it
};

constexpr reset_value values[] = {
    {0xFD000000, 0x01A0},   // platform 1, revision A0
    {0xFD000004, 1u << 4},  // strap: the EEPROM's memory addresses have one byte
};

}  // namespace

std::span<const plain_block> plain_blocks()
{
    return blocks;
}

std::span<const reset_value> reset_values()
{
    return values;
}

}  // namespace machine
