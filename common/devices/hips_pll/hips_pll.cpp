/*
 * Starts a PLL with a fixed sequence of register writes and waits, and then switches each output
 * by its bit in one shared register. hips_pll_init() has to come first; it returns once the PLL
 * reports its lock. hips_pll_open() turns a channel on and returns a handle, which
 * hips_pll_close() needs to turn it off again and then frees. The shell command uses the same two
 * functions and holds at most one handle, so opening another output by command closes the one
 * before.
 */
#include "common/devices/hips_pll/hips_pll.h"

#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/config/pll_config.h"
#include "common/devices/cpu/cpu_support.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

// Only remembers which bit to clear. Handles aren't counted: if two are open for one channel,
// closing either switches the output off.
struct hips_pll_handle_t {
    unsigned channel;
};

namespace {

enum pll_register : std::uint32_t {
    PLL1_CR0 = 0xFD000120,
    PLL1_CR1 = 0xFD000124,
    PLL1_CR2 = 0xFD000128,
    PLL1_CR3 = 0xFD00012C,
    PLL1_STATUS = 0xFD000130,
    HIPS_OUT = 0xF9250000,  // a bit for each channel
};

constexpr std::uint32_t status_locked = 1u << 0;

constexpr std::uint32_t running_cr2 = 0x050C5924;
// Differs from running_cr2 in bits 31 and 0 only.
constexpr std::uint32_t restart_cr2 = 0x850C5925;

void set(pll_register where, std::uint32_t bits)
{
    bus_write_bits(where, bits, bits);
}

void clear(pll_register where, std::uint32_t bits)
{
    bus_write_bits(where, bits, 0);
}

// The chip requires this order and these waits. What its single bits do isn't known.
void start_pll()
{
    clear(PLL1_CR0, 1u << 0);
    bus_write32(PLL1_CR0, pll_cfg_reg0());
    bus_write32(PLL1_CR1, pll_cfg_reg1());
    bus_write32(PLL1_CR2, pll_cfg_reg2());

    set(PLL1_CR0, 1u << 0);
    set(PLL1_CR0, 1u << 2);
    set(PLL1_CR2, 1u << 0);
    cpu_spin_delay_usec(5);
    clear(PLL1_CR0, 1u << 2);
    clear(PLL1_CR2, 1u << 0);

    set(PLL1_CR1, 1u << 19);
    clear(PLL1_CR1, 1u << 23);
    set(PLL1_CR3, 1u << 19);
    set(PLL1_CR0, 1u << 1);
    clear(PLL1_CR0, 1u << 0);

    // Replaces the whole word, so the board's pll_cfg_reg2() holds only for the steps above.
    bus_write32(PLL1_CR2, running_cr2);
    set(PLL1_CR0, 1u << 0);
    cpu_spin_delay_usec(5);
    set(PLL1_CR0, 1u << 2);
    bus_write32(PLL1_CR2, restart_cr2);
    cpu_spin_delay_usec(2);
    clear(PLL1_CR0, 1u << 2);

    bus_write32(PLL1_CR2, running_cr2);
    cpu_spin_delay_usec(100);
    // hips_pll_init() doesn't return before this bit is set, so its caller can count on a locked
    // PLL.
    while (!(bus_read32(PLL1_STATUS) & status_locked))
        ;
    bus_write32(PLL1_CR2, running_cr2);
    cpu_spin_delay_usec(2);
    clear(PLL1_CR0, 1u << 1);
}

void switch_output(unsigned channel, bool on)
{
    // The channels share one word, which is read, changed and written back. An interrupt in
    // between could lose another channel's bit.
    irq_guard masked;
    bus_write_bits(HIPS_OUT, 1u << channel, on ? 1u << channel : 0);
}

// --- the command, which has one output of its own

hips_pll_handle_t *command_handle = nullptr;

void close_command_handle()
{
    hips_pll_close(command_handle);
    // Null marks that nothing is open, so a second close does nothing instead of freeing the
    // handle twice.
    command_handle = nullptr;
}

int open_output(const char *text)
{
    std::uint32_t channel;
    if (str_to_u32(text, &channel) != 0 || channel >= hips_pll_num_chans()) {
        LOG_ANSWER("bad integer \"%s\"\n", text);
        return CMD_ERROR;
    }
    // Closed only after the number has proved good, so a mistyped one leaves the current output
    // on. If the open below fails, the handle stays null.
    close_command_handle();
    if (hips_pll_open(&command_handle, channel) != OK)
        return CMD_ERROR;
    LOG_ANSWER("hips output complete\n");
    return CMD_OK;
}

int run_hips(int argc, char **argv)
{
    // The word only has to begin with the name: "opened" opens, too.
    auto is = [&](const char *name) {
        return argc > 1 && std::strncmp(argv[1], name, std::strlen(name)) == 0;
    };
    if (is("open"))
        return argc > 2 ? open_output(argv[2]) : CMD_OK;
    if (is("close")) {
        close_command_handle();
        LOG_ANSWER("hips output complete\n");
    } else if (is("disp")) {
        LOG_ANSWER("Hips 0x%x\n", bus_read32(HIPS_OUT));
    } else if (is("regs")) {
        LOG_ANSWER("PLL1_CR0= 0x%08x\n", bus_read32(PLL1_CR0));
        LOG_ANSWER("PLL1_CR1= 0x%08x\n", bus_read32(PLL1_CR1));
        LOG_ANSWER("PLL1_CR2= 0x%08x\n", bus_read32(PLL1_CR2));
        LOG_ANSWER("PLL1_CR3= 0x%08x\n", bus_read32(PLL1_CR3));
    } else {
        LOG_ANSWER("Usage\n\topen\tvalue(0-7)\n\tclose\n\tdisp\tDisplay Value\n");
    }
    return CMD_OK;
}

}  // namespace

void hips_pll_init()
{
    start_pll();
    int i_res =
        cmd_register("hips", "Switch the outputs of the laser PLL", nullptr, nullptr, run_hips);
    DBG_ASSERT_VALUE(CMD_OK == i_res, i_res);
}

int hips_pll_open(hips_pll_handle_t **handle, unsigned channel)
{
    DBG_ASSERT(channel < hips_pll_num_chans());
    auto *opened = new (mem_system) hips_pll_handle_t{channel};
    // Without memory the caller's handle stays untouched and the output isn't switched.
    if (!opened)
        return -1;
    *handle = opened;
    switch_output(channel, true);
    return OK;
}

int hips_pll_close(hips_pll_handle_t *handle)
{
    if (!handle)
        return OK;
    switch_output(handle->channel, false);
    mem_delete(handle);
    return OK;
}
