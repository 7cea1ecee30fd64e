/*
 * Leads a press from a signal or a host thread to an orderly end. power_switch_press() wakes
 * watch_switch(), which posts tell_firmware() to the core; that releases shut_down() on its
 * firmware thread, and the power manager's callback ends the program. A later press abandons it
 * directly.
 */
#include "program/power_switch.h"

#include <chrono>
#include <csignal>
#include <semaphore.h>
#include <thread>

#include "common/base/threads/threads.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"
#include "program/terminal.h"

namespace {

// `timeout` signals the program and then its whole process group, which is one press.
constexpr std::chrono::seconds time_of_one_press{1};

struct {
    sem_t presses;  // the one way out of a signal handler
    tx_semaphore pressed{.name = "power switch"};
    tx_thread thread;
    bool halted = false;
} power;

void shut_down(std::uintptr_t)
{
    // The semaphore counts, so a press that comes before this thread runs isn't lost.
    tx_semaphore_get(power.pressed, TX_WAIT_FOREVER);
    pwr_mgr_go_off_power(0);
}

void tell_firmware()
{
    if (power.halted)
        end_program(0);
    machine::interrupt([] {
        tx_irq_enter();
        tx_semaphore_put(power.pressed);
        tx_irq_leave();
    });
}

void wait_for_press()
{
    // sem_wait() also fails when a signal interrupts it, which is no press.
    while (sem_wait(&power.presses) != 0) {
    }
}

void forget_presses()
{
    while (sem_trywait(&power.presses) == 0) {
    }
}

// Runs on a host thread of its own.
void watch_switch()
{
    wait_for_press();
    machine::post(tell_firmware);
    std::this_thread::sleep_for(time_of_one_press);
    forget_presses();
    wait_for_press();
    abandon_program(0);
}

}  // namespace

void power_switch_catch_signals()
{
    pwr_mgr_set_off_callback([] { end_program(0); });
    // This must come before the thread that waits for the semaphore and the handlers that post to
    // it.
    sem_init(&power.presses, 0, 0);
    std::thread{watch_switch}.detach();

    struct sigaction action = {};
    action.sa_handler = [](int) { power_switch_press(); };
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    sigaction(SIGINT, &action, nullptr);
    sigaction(SIGTERM, &action, nullptr);
    if (std::signal(SIGHUP, SIG_IGN) != SIG_IGN)  // nohup has its way
        sigaction(SIGHUP, &action, nullptr);
}

void power_switch_start()
{
    threads_start(power.thread, "power switch", shut_down, {.time_slice = 0});
}

void power_switch_bypass_firmware()
{
    power.halted = true;
}

void power_switch_press()
{
    sem_post(&power.presses);
}
