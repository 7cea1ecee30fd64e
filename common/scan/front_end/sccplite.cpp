/*
 * Gives the processor access to the scan coprocessor's registers and program memory over the bus.
 * sccplite_init() resets it and leaves it halted with its memory filled; then a program is loaded,
 * the instruction pointer set and the coprocessor started, in that order. While it runs,
 * sccplite_read_word() and sccplite_write_word() reach the same memory, which lets a program use
 * some of its words as a mailbox. The code keeps no state of its own.
 */
#include "common/scan/front_end/sccplite.h"

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/polling/polling.h"
#include "common/scan/front_end/front_end_log.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t base = 0xF8180000;
enum sccplite_register : std::uint32_t {
    BPTR0 = 0x000,
    BPTR1 = 0x004,
    GEN0 = 0x008,
    GEN1 = 0x00C,
    GEN2 = 0x010,
    GEN3 = 0x014,
    GEN4 = 0x018,
    GEN5 = 0x01C,
    STACK = 0x020,
    MODE = 0x024,
    GPIO_OE = 0x028,
    GPIO_O = 0x02C,
    GPIO_I = 0x030,
    TRIG = 0x034,
    INT = 0x038,
    PAR = 0x03C,
    CPU_CTRL = 0x100,
    IPTR = 0x104,
    CINST = 0x108,
    DEBUG_IADDR = 0x10C,
    SRAM = 0x1000,
};

constexpr std::uint32_t control_run = 1u << 0;
constexpr std::uint32_t control_reset = 1u << 31;
constexpr std::uint32_t control_after_reset = 4;  // nobody knows what the bit does
// Ten bits, which is just enough for the 1024 words of memory, 0 to 1023.
constexpr std::uint32_t SCCPLITE_REG_IPTR_INSTRPTR_MASK = 0x3FF;

constexpr std::uint32_t reset_poll_usec = 10;
constexpr int reset_polls = 11;

constexpr unsigned memory_words = 1024;
constexpr std::uint32_t no_operation = 0x1200;

constexpr struct {
    const char *name;
    sccplite_register offset;
} dumped[] = {
    {"BPTR0", BPTR0},       {"BPTR1", BPTR1}, {"GEN0", GEN0},       {"GEN1", GEN1},
    {"GEN2", GEN2},         {"GEN3", GEN3},   {"GEN4", GEN4},       {"GEN5", GEN5},
    {"STACK", STACK},       {"MODE", MODE},   {"GPIO_OE", GPIO_OE}, {"GPIO_O", GPIO_O},
    {"GPIO_I", GPIO_I},     {"TRIG", TRIG},   {"INT", INT},         {"PAR", PAR},
    {"CPU_CTRL", CPU_CTRL}, {"IPTR", IPTR},   {"CINST", CINST},     {"DEBUG_IADDR", DEBUG_IADDR},
};
// The 20 registers make four full lines, so the dump ends with a line break.
constexpr unsigned dumped_a_line = 5;

}  // namespace

void sccplite_init()
{
    sccplite_halt();
    bus_write_bits(base + CPU_CTRL, control_reset, control_reset);
    cpu_spin_delay_usec(reset_poll_usec);
    // The reset bit reads as 0 again when the reset is over. If that doesn't happen within the
    // polls, the assertion below fails.
    int result = reg_poll(base + CPU_CTRL, 0, control_reset, reset_poll_usec, reset_polls,
                          poll_until::equals);
    DBG_ASSERT_TEXT("0", result == 0);

    // Clears the 11 registers from 0x000 to 0x028, which lie 4 bytes apart. GPIO_O and GPIO_I,
    // which follow, are left alone.
    for (std::uint32_t offset = BPTR0; offset <= GPIO_OE; offset += 4)
        bus_write32(base + offset, 0);
    for (sccplite_register offset : {TRIG, INT, PAR})
        bus_write32(base + offset, 0);
    // Writes the whole register with the run bit clear, so the coprocessor stays halted while its
    // memory is filled.
    bus_write32(base + CPU_CTRL, control_after_reset);
    bus_write32(base + IPTR, 0);
    // Overwrites any earlier program. Words behind the end of the next one keep this instruction,
    // as loading writes only the words it is given.
    for (unsigned word = 0; word < memory_words; ++word)
        sccplite_write_word(word, no_operation);
}

void sccplite_load_program(std::span<const std::uint32_t> buf)
{
    DBG_ASSERT_TEXT("buf_num_entries<(sizeof(sccplite_regs->SRAM)/sizeof(uint32_t))",
                    buf.size() < memory_words);
    for (unsigned i = 0; i < buf.size(); ++i) {
        // sccplite_write_word() would drop the upper half without notice.
        DBG_ASSERT((buf[i] & ~0xffff) == 0);
        sccplite_write_word(i, buf[i]);
    }
}

// Belongs before sccplite_run(), so that the program starts at its first instruction and not in
// data that lies before it.
void sccplite_set_iptr(std::uint32_t iptr)
{
    DBG_ASSERT((iptr & ~SCCPLITE_REG_IPTR_INSTRPTR_MASK) == 0);
    bus_write_bits(base + IPTR, SCCPLITE_REG_IPTR_INSTRPTR_MASK, iptr);
}

void sccplite_run()
{
    // The mask limits the change to the run bit, so what sccplite_init() wrote to the register
    // stays.
    bus_write_bits(base + CPU_CTRL, control_run, control_run);
}

void sccplite_halt()
{
    bus_write_bits(base + CPU_CTRL, control_run, 0);
}

std::uint32_t sccplite_read_word(unsigned word)
{
    // Words are 4 bytes apart: word 10 is at offset 0x1000 + 40 = 0x1028.
    return bus_read32(base + SRAM + 4 * word);
}

void sccplite_write_word(unsigned word, std::uint32_t value)
{
    // Only the lower 16 bits are written, though each word takes up 4 bytes of address space.
    bus_write16(base + SRAM + 4 * word, static_cast<std::uint16_t>(value));
}

void sccplite_dump()
{
    LOG_LINE(front_end_log_id, LOG_ERR, "%s\n", __func__);
    // A line break follows entries 4, 9, 14 and 19, and a space the others.
    for (unsigned i = 0; i < std::size(dumped); ++i)
        LOG_LINE(front_end_log_id, LOG_ERR, "%s=0x%08x%s", dumped[i].name,
                 bus_read32(base + dumped[i].offset),
                 i % dumped_a_line == dumped_a_line - 1 ? "\n" : " ");
}
