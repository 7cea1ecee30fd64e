#include "machine/core/core.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <ctime>
#include <deque>
#include <mutex>
#include <vector>

#include "machine/core/clock_control.h"

namespace machine {
namespace {

using std::chrono::steady_clock;

struct {
    vectors entries{};
    bool irq_line = false;
    std::deque<std::function<void()>> services;  // interrupts from outside the board
    bool irq_masked = true;                      // as after a reset
    std::function<void()> halt_action;
    std::function<void()> stall_action;
} core;

// Only the core's host thread writes it, so step() needs no atomic addition.
std::atomic<unsigned> steps = 0;

// Work that other host threads have posted for the core.
struct {
    std::mutex lock;
    std::condition_variable arrived;
    std::vector<std::function<void()>> actions;
    std::atomic<bool> waiting = false;
} posted;

// How simulated time relates to the wall's.
struct {
    pace chosen = pace::simulated;
    int outside_works = 0;
    unsigned speed = 1;
    // The board's clock is to read `board` at this moment, and to pass `speed` times as fast.
    steady_clock::time_point moment;
    nanoseconds board{0};
} wall;

// The three clocks when charge_computation() last charged the host's processor time to the board.
struct {
    steady_clock::time_point wall;
    nanoseconds processor{0};
    nanoseconds board{0};
} charged;

// Reading the processor time is a system call, so it isn't done for each row of pixels.
constexpr microseconds charge_period = 200us;

// A board that lags by more than this time on the wall doesn't catch up.
constexpr milliseconds catch_up_limit = 50ms;
constexpr milliseconds hold_back_period = 10ms;
// A host thread's sleep costs about as much as a frame on the wire takes. So an idle board may run
// this far ahead on the wall, and sleeps once for several events.
constexpr milliseconds longest_lead = 1ms;

void take_posted()
{
    std::vector<std::function<void()>> actions;
    {
        std::lock_guard guard{posted.lock};
        actions.swap(posted.actions);
        posted.waiting = false;
    }
    for (auto &action : actions)
        action();
}

bool interrupt_pending()
{
    return core.irq_line || !core.services.empty();
}

void take_interrupts()
{
    while (!core.irq_masked && interrupt_pending()) {
        core.irq_masked = true;
        if (core.services.empty()) {
            core.entries.irq();
        } else {
            auto service = std::move(core.services.front());
            core.services.pop_front();
            service();
        }
        core.irq_masked = false;
    }
}

// The board neither lags nor leads from here.
void meet_wall()
{
    wall.moment = steady_clock::now();
    wall.board = board_clock.now;
}

// What the board's clock is to read now.
nanoseconds wall_time()
{
    return wall.board + (steady_clock::now() - wall.moment) * wall.speed;
}

steady_clock::time_point moment_of(nanoseconds board_time)
{
    return wall.moment + (board_time - wall.board) / wall.speed;
}

bool something_is_posted()
{
    return !posted.actions.empty();
}

void wait_for_post()
{
    std::unique_lock guard{posted.lock};
    posted.arrived.wait(guard, something_is_posted);
}

// Waits until the board's clock is to read `time`, or something is posted. Returns wall_time()
// then. A busy board mostly lags; then there is nothing to wait for.
nanoseconds wait_on_wall(nanoseconds time)
{
    const nanoseconds due = wall_time();
    if (due > board_clock.now + catch_up_limit * wall.speed)
        meet_wall();
    else if (due >= time)
        return due;
    if (time == nanoseconds::max()) {
        wait_for_post();
    } else {
        std::unique_lock guard{posted.lock};
        posted.arrived.wait_until(guard, moment_of(time), something_is_posted);
    }
    return wall_time();
}

bool next_event_is_near()
{
    nanoseconds due = wall_time();
    return board_clock.next > due && board_clock.next <= due + longest_lead * wall.speed;
}

// Keeps a busy core from running ahead of the wall clock.
void hold_back();
event hold_back_event{hold_back};

void wait_for_event()
{
    if (wall.chosen == pace::simulated && wall.outside_works > 0) {
        wait_for_post();
    } else if (wall.chosen == pace::wall && !next_event_is_near()) {
        hold_back_event.after(hold_back_period);  // so it never wakes an idle core
        nanoseconds time = std::min(wait_on_wall(board_clock.next), board_clock.next);
        board_clock.advance(std::max(time - board_clock.now, 0ns));
    } else if (board_clock.next != nanoseconds::max()) {
        board_clock.advance(board_clock.next - board_clock.now);
    } else {
        core.stall_action();
    }
}

void hold_back()
{
    if (wall_time() < board_clock.now)
        wait_on_wall(board_clock.now);
    hold_back_event.after(hold_back_period);
}

nanoseconds processor_time()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds{time.tv_sec} + nanoseconds{time.tv_nsec};
}

// The processor time since the last call that the board's clock doesn't show yet. It never takes
// the board past the wall clock.
nanoseconds take_uncharged_time()
{
    steady_clock::time_point wall_now = steady_clock::now();
    if (wall_now - charged.wall < charge_period)
        return 0ns;
    nanoseconds processor = processor_time();
    nanoseconds shown = std::max(board_clock.now - charged.board, 0ns);
    nanoseconds behind_wall = wall_time() - board_clock.now;
    nanoseconds owed = std::max(std::min(processor - charged.processor - shown, behind_wall), 0ns);
    charged = {wall_now, processor, board_clock.now + owed};
    return owed;
}

}  // namespace

unsigned steps_taken()
{
    return steps.load(std::memory_order_relaxed);
}

void step(nanoseconds time)
{
    steps.store(steps_taken() + 1, std::memory_order_relaxed);
    board_clock.advance(time);
    if (posted.waiting.load(std::memory_order_relaxed))
        take_posted();
    take_interrupts();
}

void spin(nanoseconds time)
{
    nanoseconds end = board_clock.now + time;
    while (board_clock.now < end) {
        nanoseconds next_stop = std::clamp(board_clock.next, board_clock.now, end);
        step(next_stop - board_clock.now);
    }
}

void charge_computation(nanoseconds time)
{
    if (wall.chosen == pace::wall)
        spin(take_uncharged_time());
    step(time);
}

bool irq_masked()
{
    return core.irq_masked;
}

void restore_irq_mask(bool masked)
{
    core.irq_masked = masked;
}

void set_irq_masked(bool masked)
{
    core.irq_masked = masked;
    take_interrupts();
}

void set_irq_line(bool high)
{
    core.irq_line = high;
}

void wait_for_interrupt()
{
    for (;;) {
        if (posted.waiting)
            take_posted();
        if (interrupt_pending())
            break;
        wait_for_event();
    }
    take_interrupts();
}

void set_vectors(const vectors &entries)
{
    core.entries = entries;
}

const vectors &current_vectors()
{
    return core.entries;
}

void set_halt_action(std::function<void()> action)
{
    core.halt_action = std::move(action);
}

void set_stall_action(std::function<void()> action)
{
    core.stall_action = std::move(action);
}

void halt()
{
    if (core.halt_action)
        core.halt_action();
    // With interrupts masked nothing can happen any more, but the host may still end the program.
    while (core.irq_masked) {
        wait_for_post();
        take_posted();
    }
    for (;;)
        wait_for_interrupt();
}

void set_pace(pace chosen)
{
    wall.chosen = chosen;
    meet_wall();
    charged = {steady_clock::now(), processor_time(), board_clock.now};
    if (chosen == pace::wall)
        hold_back_event.after(hold_back_period);
    else
        hold_back_event.cancel();
}

void set_wall_speed(unsigned speed)
{
    wall.speed = speed;
    meet_wall();
}

void post(std::function<void()> action)
{
    std::lock_guard guard{posted.lock};
    posted.actions.push_back(std::move(action));
    posted.waiting = true;
    posted.arrived.notify_one();
}

void interrupt(std::function<void()> service)
{
    post([service = std::move(service)] { core.services.push_back(service); });
}

outside_work::outside_work()
{
    ++wall.outside_works;
}

outside_work::~outside_work()
{
    --wall.outside_works;
}

}  // namespace machine
