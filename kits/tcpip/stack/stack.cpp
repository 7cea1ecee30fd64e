// stack.cpp: starts lwIP, and runs it on the firmware's clock without a thread of its own.
#include "kits/tcpip/stack/stack.h"

#include <deque>

#include "kits/board/cpu.h"
#include "kits/board/entropy.h"
#include "kits/tcpip/sockets/socket_table.h"
#include "kits/tcpip/sockets/tcp_limits.h"
#include "kits/tcpip/stack/interfaces.h"
#include "kits/tcpip/tools/ping.h"

#include <lwip/init.h>
#include <lwip/tcpip.h>
#include <lwip/timeouts.h>

namespace {

struct {
    bool started = false;
    bool in_timers = false;
    std::uint32_t tick_ms = 100;
    std::uint32_t seed = 0;
    std::uint64_t now_ms = 0;
    std::deque<std::function<void()>> deferred;
} stack;

void run_deferred_calls()
{
    while (!stack.deferred.empty()) {
        std::function<void()> call = std::move(stack.deferred.front());
        stack.deferred.pop_front();
        call();
    }
}

}  // namespace

// These take the place of the library's own functions, which expect its thread and the host's time.
extern "C" {

u32_t sys_now()
{
    return tcpip_time_ms();
}

void sys_check_core_locking() {}

sys_prot_t sys_arch_protect()
{
    return 0;
}

void sys_arch_unprotect(sys_prot_t) {}

// lwIP delivers packets for an own address through this.
err_t tcpip_try_callback(tcpip_callback_fn function, void *argument)
{
    tcpip::when_settling(std::bind_front(function, argument));
    return ERR_OK;
}

// lwIP's initial sequence numbers can be predicted.
u32_t tcp_next_iss(tcp_pcb *)
{
    return tcpip::random_word();
}

}  // extern "C"

namespace tcpip {

bool is_started()
{
    return stack.started;
}

bool in_timers()
{
    return stack.in_timers;
}

void settle()
{
    run_deferred_calls();
    for (tm_interface &interface : interfaces())
        interface.port.serve();
    notify_socket_users();
    cpu_relax();  // a thread that polls a socket must let time pass
}

void when_settling(std::function<void()> call)
{
    stack.deferred.push_back(std::move(call));
}

std::uint32_t random_word()
{
    return board_random_word() ^ stack.seed;
}

std::uint64_t now_ms()
{
    return stack.now_ms;
}

}  // namespace tcpip

int tfInitTreckOptions(tm_start_option option, std::uint32_t value)
{
    if (option == TM_OPTION_TICK_LENGTH && value != 0)
        stack.tick_ms = value;
    else if (option == TM_OPTION_RANDOM_SEED)
        stack.seed ^= value;
    else
        return TM_EINVAL;
    return TM_ENOERROR;
}

int tfStartTreck()
{
    if (stack.started)
        return TM_EALREADY;
    stack.started = true;
    lwip_init();
    tcpip::add_loopback_interface();
    tcpip::start_tcp_limits();
    return TM_ENOERROR;
}

void tfTimerUpdate()
{
    stack.now_ms += stack.tick_ms;
}

void tfTimerExecute()
{
    if (!stack.started)
        return;
    stack.in_timers = true;
    sys_check_timeouts();
    stack.in_timers = false;
    for (tm_interface &interface : tcpip::interfaces()) {
        interface.conflicts.tick();
        interface.dhcp.tick();
        interface.ipv6.tick();
        interface.dhcp6.tick();
    }
    tcpip::send_due_pings();
    tcpip::settle();
}

std::uint32_t tcpip_time_ms()
{
    return static_cast<std::uint32_t>(stack.now_ms);
}

void tcpip_random_bytes(std::span<std::uint8_t> bytes)
{
    for (std::uint8_t &byte : bytes)
        byte = static_cast<std::uint8_t>(tcpip::random_word());
}
