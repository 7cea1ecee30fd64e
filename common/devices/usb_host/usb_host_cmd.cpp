// usb_host_cmd.cpp: the commands "usb", which show and drive the port's registers.
#include <bitset>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/usb_host/usb_host_app.h"
#include "common/devices/usb_host/usb_host_log.h"
#include "common/devices/usb_host/usb_host_parts.h"
#include "kits/board/bus.h"
#include "kits/usb_host/registers.h"

namespace {

// The test modes of "usb sqtest". In those up to the first limit the host is stopped.
constexpr std::uint32_t last_stopping_mode = 4, last_mode = 7;

std::bitset<32> hosts_in_test;

const usb_host_block_t &block_of(std::uint32_t host)
{
    return usb_host_config().block_config[host];
}

void set_bits(std::uint32_t host, std::uint32_t offset, std::uint32_t bits)
{
    bus_write_bits(block_of(host).base + offset, bits, bits);
}

int run_regs(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    for (std::uint32_t host = 0; host < usb_host_config().num_hosts; ++host) {
        const usb_host_block_t &block = block_of(host);
        cmd_printf("USB HOST: Host Number %lu, EHCI Base address = 0x%lx, interrupt num = %lu, STS "
                   "= 0x%lx, PORT0 SC = 0x%lx\n",
                   host, block.base, block.interrupt, bus_read32(block.base + usbsts),
                   bus_read32(block.base + portsc1));
    }
    return CMD_OK;
}

// The host stays stopped until the next power cycle.
void stop_host(std::uint32_t host, std::uint32_t mode)
{
    irq_disable(block_of(host).interrupt);
    if (hosts_in_test[host])
        return;
    std::uint32_t base = block_of(host).base;
    cmd_printf("USB: SQ Test %lu on host %lu", mode, host);
    bus_write_bits(base + usbcmd, usbcmd_schedules, 0);
    set_bits(host, portsc1, portsc1_suspend);
    bus_write_bits(base + usbcmd, usbcmd_run, 0);
    while (!(bus_read32(base + usbsts) & usbsts_halted)) {
    }
    hosts_in_test[host] = true;
}

// Here and in run_port(), text in place of a number is ignored without a message.
int run_sqtest(int argc, char **argv)
{
    if (argc != 3)
        return CMD_USAGE_ERROR;
    std::uint32_t host, mode;
    if (str_to_u32(argv[1], &host) != 0)
        return CMD_OK;
    if (host >= usb_host_config().num_hosts)
        return CMD_USAGE_ERROR;
    if (str_to_u32(argv[2], &mode) != 0)
        return CMD_OK;
    if (mode == 0 || mode > last_mode)
        return CMD_USAGE_ERROR;
    if (mode <= last_stopping_mode)
        stop_host(host, mode);
    bus_write_bits(block_of(host).base + portsc1, portsc1_test, mode << portsc1_test_shift);
    return CMD_OK;
}

template <std::uint32_t bit>
int run_port(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    std::uint32_t host;
    if (str_to_u32(argv[1], &host) != 0)
        return CMD_OK;
    if (host >= usb_host_config().num_hosts)
        return CMD_USAGE_ERROR;
    cmd_printf(bit == portsc1_suspend ? "USB: Suspending Host %lu" : "USB: Resuming Host %lu",
               host);
    set_bits(host, portsc1, bit);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"usb", nullptr, nullptr, nullptr, nullptr},
    {"usb regs", "print a set of register-related data", nullptr, nullptr, run_regs, cmd_harmless},
    {"usb sqtest", "run a USB test on a specified host", "<host #> <test mode>",
     "<test mode>: 1 = TEST J, 2 = TEST K, 3 = SE0/NAK, 4 = TEST PACKET, 5 = FORCE HIGH SPEED, 6 = "
     "FORCE FULL SPEED, 7 = FORCE LOW SPEED",
     run_sqtest},
    {"usb suspend", "suspend the first port on the host\n", "<host #>", nullptr,
     run_port<portsc1_suspend>},
    {"usb resume", "resume the first port on the host\n", "<host #>", nullptr,
     run_port<portsc1_force_resume>},
};

}  // namespace

void usb_host_suspend_host(unsigned host)
{
    USB_HOST_LOG(LOG_INFO, "USB: Suspending Host %d \n", host);
    set_bits(host, portsc1, portsc1_suspend);
}

void usb_host_resume_host(unsigned host)
{
    USB_HOST_LOG(LOG_INFO, "USB: Resuming Host %d \n", host);
    set_bits(host, portsc1, portsc1_force_resume);
}

void usb_host_register_commands()
{
    cmd_register_all(commands);
}
