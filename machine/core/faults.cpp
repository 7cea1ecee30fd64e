// faults.cpp: turns the program's signals into exceptions of the core, as a stray pointer would
// cause on the board, and reports a thread that never reaches an interrupt point.
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <pthread.h>
#include <sys/time.h>
#include <ucontext.h>
#include <unistd.h>

#include "machine/core/core.h"

namespace machine {
namespace {

pthread_t core_thread;
const char *(*running_thread_name)();

// Puts the host's registers where an ARM core has those of the same use: arguments from 0 on, frame
// pointer in 11, stack pointer in 13, return address in 14, program counter in 15. An x86 host has
// no register for the return address, and another one takes its place.
fault describe(exception kind, const ucontext_t &context, std::uint32_t address)
{
    fault result{.kind = kind, .registers = {}, .frame = 0, .address = address};
#if defined(__x86_64__)
    static constexpr int order[16] = {REG_RDI, REG_RSI, REG_RDX, REG_RCX, REG_R8,  REG_R9,
                                      REG_RAX, REG_RBX, REG_R10, REG_R12, REG_R13, REG_RBP,
                                      REG_R14, REG_RSP, REG_R15, REG_RIP};
    for (int i = 0; i < 16; ++i)
        result.registers[i] = static_cast<std::uint32_t>(context.uc_mcontext.gregs[order[i]]);
    result.frame = static_cast<std::uintptr_t>(context.uc_mcontext.gregs[REG_RBP]);
#elif defined(__aarch64__)
    for (int i = 0; i < 13; ++i)
        result.registers[i] = static_cast<std::uint32_t>(context.uc_mcontext.regs[i]);
    result.registers[11] = static_cast<std::uint32_t>(context.uc_mcontext.regs[29]);
    result.registers[13] = static_cast<std::uint32_t>(context.uc_mcontext.sp);
    result.registers[14] = static_cast<std::uint32_t>(context.uc_mcontext.regs[30]);
    result.registers[15] = static_cast<std::uint32_t>(context.uc_mcontext.pc);
    result.frame = context.uc_mcontext.regs[29];
#endif
    return result;
}

[[noreturn]] void enter_fault(const fault &what)
{
    restore_irq_mask(true);
    if (current_vectors().fault)
        current_vectors().fault(what);
    std::fprintf(stderr, "A fault without a handler: access to 0x%08x\n", what.address);
    std::abort();
}

void on_signal(int number, siginfo_t *info, void *context)
{
    // A fault in a library's own thread is not the board's. The access is repeated after this
    // handler, and then ends the program.
    if (!pthread_equal(pthread_self(), core_thread) || !current_vectors().fault) {
        std::signal(number, SIG_DFL);
        return;
    }
    auto address = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(info->si_addr));
    exception kind = number == SIGILL ? exception::undefined : exception::data_abort;
    enter_fault(describe(kind, *static_cast<ucontext_t *>(context), address));
}

// Reports a long step once, however many periods of the timer it lasts.
void on_long_step_timer(int)
{
    static unsigned last_steps;
    static bool is_reported;
    unsigned steps = steps_taken();
    if (steps != last_steps) {
        last_steps = steps;
        is_reported = false;
        return;
    }
    if (is_reported)
        return;
    is_reported = true;
    const char *name = running_thread_name();
    for (const char *text : {"\nThe thread \"", name ? name : "(none)",
                             "\" keeps the core to itself: it passes no interrupt point.\n"}) {
        [[maybe_unused]] ssize_t written = write(STDERR_FILENO, text, std::strlen(text));
    }
}

}  // namespace

void catch_host_faults()
{
    static std::byte signal_stack[256 * 1024];
    core_thread = pthread_self();
    stack_t stack{.ss_sp = signal_stack, .ss_flags = 0, .ss_size = sizeof signal_stack};
    sigaltstack(&stack, nullptr);
    struct sigaction action{};
    action.sa_sigaction = on_signal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (int number : {SIGSEGV, SIGBUS, SIGILL, SIGFPE})
        sigaction(number, &action, nullptr);
}

void raise_data_abort(std::uint32_t address)
{
    ucontext_t context;
    getcontext(&context);
    enter_fault(describe(exception::data_abort, context, address));
}

void watch_for_long_steps(const char *(*thread_name)())
{
    running_thread_name = thread_name;
    struct sigaction action{};
    action.sa_handler = on_long_step_timer;
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    sigaction(SIGVTALRM, &action, nullptr);
    // Counts the processor time of the program: a slow host raises no alarm.
    constexpr timeval five_seconds{.tv_sec = 5, .tv_usec = 0};
    itimerval period{.it_interval = five_seconds, .it_value = five_seconds};
    setitimer(ITIMER_VIRTUAL, &period, nullptr);
}

}  // namespace machine
