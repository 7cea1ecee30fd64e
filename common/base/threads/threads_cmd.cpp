// threads_cmd.cpp: the commands that list the threads and measure their stacks.
#include <algorithm>
#include <cstdarg>
#include <string>
#include <string_view>
#include <vector>

#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/base/threads/threads.h"

namespace {

// Which columns on the use of the stacks are shown.
struct stack_columns {
    // list_notes tells the user these defaults, so both change together.
    bool highwater = false;
    bool unused = true;
};

// Follows the ring until it comes back to its first thread. Without threads the first is null and
// the list is empty. The pointers are good only while the threads exist.
std::vector<const tx_thread *> created_threads()
{
    std::vector<const tx_thread *> threads;
    const tx_thread *first = tx_thread_created_ring();
    for (const tx_thread *thread = first; thread; thread = thread->created_next) {
        threads.push_back(thread);
        if (thread->created_next == first)
            break;
    }
    return threads;
}

// Printing may take a while, in which threads end and their records are freed. So a list is made
// whole before any of it is printed.
void add(std::string &list, const char *format, ...)
{
    // A call has 256 bytes for its text, terminator included. A thread's row is put together from
    // several calls.
    char text[256];
    std::va_list arguments;
    va_start(arguments, format);
    dbg_vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    list += text;
}

const char *name_or_unknown(const char *name)
{
    return name ? name : "unknown";
}

// The state tells what kind of object `waits_for` points to, so each cast holds only under its own
// case. A state without a case adds nothing to the row.
void add_wait(std::string &list, const tx_thread &thread)
{
    switch (thread.state) {
    case TX_EVENT_FLAG: {
        const auto *group = static_cast<const tx_event_flags *>(thread.waits_for);
        add(list, " evgroup %s(%p)=0x%x; waiting for 0x%x; option is 0x%x",
            name_or_unknown(group->name), group, group->flags, thread.wanted_flags,
            thread.flags_option);
        break;
    }
    case TX_SEMAPHORE_SUSP: {
        const auto *semaphore = static_cast<const tx_semaphore *>(thread.waits_for);
        add(list, " semaphore %s(%p)=%lu; %lu threads waiting", name_or_unknown(semaphore->name),
            semaphore, semaphore->count, semaphore->waiters.count);
        break;
    }
    case TX_MUTEX_SUSP: {
        const auto *mutex = static_cast<const tx_mutex *>(thread.waits_for);
        // A mutex may have no owner. Then the pointer is printed as null and the name stays empty.
        add(list, " mutex %s(%p)=%lu; owned by %p %s", name_or_unknown(mutex->name), mutex,
            mutex->count, mutex->owner, mutex->owner ? name_or_unknown(mutex->owner->name) : "");
        break;
    }
    case TX_QUEUE_SUSP: {
        const auto *queue = static_cast<const tx_queue *>(thread.waits_for);
        add(list, " queue %s(%p)", name_or_unknown(queue->name), queue);
        break;
    }
    case TX_SLEEP:
        add(list, " %lu ticks", tx_thread_ticks_left(thread));
        break;
    default:
        break;
    }
}

// The columns must keep the order of the header in list_threads(): the optional two come between
// the stack's size and the wait address.
void add_thread(std::string &list, const tx_thread &thread, const stack_columns &columns)
{
    // Names are padded and also cut to 22 characters, so that a long one can't shift the columns
    // after it.
    add(list, "%2d %2d %2d %-22.22s %10d  %p %p %6d", thread.priority, thread.threshold,
        thread.slice_left, name_or_unknown(thread.name), thread.run_count,
        tx_thread_stack_pointer(thread), thread.stack_start, thread.stack_size);
    if (columns.highwater)
        add(list, " %6d", threads_stack_highwater(thread));
    if (columns.unused)
        add(list, " %6d", threads_stack_unused(thread));
    add(list, " %8.8x %-14s", threads_wait_address(thread), threads_state_name(thread.state));
    add_wait(list, thread);
    add(list, "\n");
}

// Accepts just the four spellings below, whose last character is the value: "--unused=0" hides the
// column. On anything else it returns false and leaves the columns as they were.
bool take_option(std::string_view option, stack_columns &columns)
{
    if (option == "--highwater=0" || option == "--highwater=1")
        columns.highwater = option.ends_with('1');
    else if (option == "--unused=0" || option == "--unused=1")
        columns.unused = option.ends_with('1');
    else
        return false;
    return true;
}

int list_threads(int argc, char **argv)
{
    stack_columns columns;
    // argv[0] is the command's whole name, even one of two words such as "os threads", so options
    // start at 1. A repeated option overrides the earlier one, and a wrong one ends the command
    // before the header is printed.
    for (int i = 1; i < argc; ++i) {
        if (!take_option(argv[i], columns)) {
            cmd_printf("Ill formed option, %s, for command %s\n", argv[i], argv[0]);
            return CMD_USAGE_ERROR;
        }
    }
    cmd_printf("P   PT  T  name                     RunCount  StkPtr   start   Size%s%s"
               "    PC    State\n",
               columns.highwater ? "   High" : "", columns.unused ? "   Free" : "");
    // The ring is read only after the header is out, so a thread deleted during that output is not
    // in the list. From here until the text is complete nothing may print, because `threads` holds
    // bare pointers.
    auto threads = created_threads();
    // Lowest number first, so the most urgent threads lead. Threads of equal priority stay in the
    // order of the ring.
    std::ranges::stable_sort(threads, {}, &tx_thread::priority);
    std::string list;
    for (const tx_thread *thread : threads)
        add_thread(list, *thread, columns);
    // Passed as an argument, not as the format, since thread names may contain percent signs.
    cmd_printf("%s", list.c_str());
    return CMD_OK;
}

// Lists all stacks, though the help speaks of those that are nearly full.
int check_stacks(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("name                        size      highwater remaining remaining_percent\n");
    std::string list;
    // As in list_threads(), the ring is read after the header and the rows are printed once they
    // are complete. They stay in the ring's order.
    for (const tx_thread *thread : created_threads()) {
        // Measured once per thread. It may run on meanwhile, and a second measurement could make
        // the high water mark and the remainder miss the stack's size.
        std::uint32_t remaining = threads_stack_unused(*thread);
        // In 64 bits, as 100 times more than 42,949,672 bytes would overflow 32. Rounds down:
        // 220,000 of 524,288 bytes give 41. The divisor isn't 0, because the kernel gives every
        // stack a minimum size.
        auto percent =
            static_cast<std::uint32_t>(std::uint64_t{remaining} * 100 / thread->stack_size);
        add(list, "%-22.22s %10d %10d %10d %10d%%\n", thread->name ? thread->name : "No Name",
            thread->stack_size, thread->stack_size - remaining, remaining, percent);
    }
    cmd_printf("%s", list.c_str());
    return CMD_OK;
}

constexpr char list_help[] = "Dump information about the OS threads";
constexpr char list_usage[] = "[--highwater=0|1] [--unused=0|1]";
// The last sentence follows from how unused space is found: a stack that was not filled with the
// kernel's pattern shows nothing as free.
constexpr char list_notes[] =
    "By default the amount of unused stack space is included in the list (--unused=1). The high "
    "water mark of the stack use can be shown by using the --highwater=1 option. Note that stack "
    "use will not work for stacks that have not been properly initialized.";
constexpr char check_notes[] =
    "The list is meant to be sorted by the remaining percentage, for example in a spreadsheet or "
    "with a sort command on the host.";

// "os" has no function of its own and only heads the commands that begin with it. "threads" and
// "stack" are other names for "os threads" and take the same options.
constexpr cmd_definition commands[] = {
    {"os", "Operating system commands, dump threads, check stacks, etc.", nullptr, nullptr,
     nullptr},
    {"os threads", list_help, list_usage, list_notes, list_threads, cmd_harmless},
    {"threads", list_help, list_usage, list_notes, list_threads, cmd_harmless},
    {"stack", list_help, list_usage, list_notes, list_threads, cmd_harmless},
    {"os stackcheck",
     "Checks thread stacks for overflow.  Lists stacks that have reached within 1% of their "
     "max",
     nullptr, check_notes, check_stacks, cmd_harmless},
};

}  // namespace

void threads_cmd_register()
{
    cmd_register_all(commands);
}
