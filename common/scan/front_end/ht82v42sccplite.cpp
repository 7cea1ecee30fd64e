#include "common/scan/front_end/ht82v42sccplite.h"

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/front_end/front_end_log.h"
#include "common/scan/front_end/sccplite.h"

namespace {

// The program's first words: the command, the register's number and its value. The program clears
// the command when that is done.
enum mailbox_word : unsigned { CMD, FWADDR, FWDATA, DEBUG };
enum command : std::uint32_t {
    write_register = 0x8000,
    start_acquisition = 0x8003,
    stop_acquisition = 0x8004,
};

// Ten words for the mailbox, and then a loop that carries out one command after the other.
constexpr std::uint32_t first_instruction = 10;
constexpr std::uint32_t carry_out_command = 0x2000;
constexpr std::uint32_t go_to = 0x3000;
constexpr std::uint32_t program[] = {
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, carry_out_command, go_to + first_instruction,
};

void dump()
{
    LOG_LINE(front_end_log_id, LOG_ERR,
             "ht82v42 sccplite dump: CMD=0x%04x,FWADDR=0x%04x,FWDATA=0x%04x,DEBUG=0x%04x\n",
             sccplite_read_word(CMD), sccplite_read_word(FWADDR), sccplite_read_word(FWDATA),
             sccplite_read_word(DEBUG));
    sccplite_dump();
}

// Waits for the program, however long it takes, and logs the coprocessor's state now and then.
void carry_out(command given)
{
    sccplite_write_word(CMD, given);
    constexpr std::uint32_t first_dump = 255, polls_between_dumps = 256;
    for (std::uint32_t polls = 1; sccplite_read_word(CMD) != 0; ++polls) {
        if (polls % polls_between_dumps == first_dump)
            dump();
        cpu_spin_delay_usec(1);
    }
}

}  // namespace

void ht82v42_sccplite_onetime_init()
{
    LOG_LINE(front_end_log_id, LOG_INFO, "%s: init\n", __func__);
    sccplite_halt();
    sccplite_init();
    ht82v42_sccplite_load();
}

void ht82v42_sccplite_load()
{
    sccplite_load_program(program);
    sccplite_set_iptr(first_instruction);
    sccplite_run();
}

void ht82v42_sccplite_write(std::uint32_t regnum, std::uint32_t data)
{
    DBG_ASSERT_TEXT("regnum<=0x2B", regnum <= 0x2B);
    DBG_ASSERT_TEXT("data<=0xFF", data <= 0xFF);
    sccplite_write_word(FWADDR, regnum);
    sccplite_write_word(FWDATA, data);
    carry_out(write_register);
}

void sccplite_acyc_run()
{
    carry_out(start_acquisition);
}

void sccplite_acyc_stop()
{
    carry_out(stop_acquisition);
}
