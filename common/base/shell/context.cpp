#include "common/base/shell/context.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/context_record.h"
#include "common/base/shell/dispatch.h"
#include "common/base/shell/startup_script.h"
#include "common/base/shell/tree.h"
#include "common/base/threads/threads.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t delete_retry_ticks = 50;
constexpr std::uint32_t stop_check_ticks = 10;
constexpr std::size_t most_held = 1024;  // characters kept back from the interpreter

struct {
    tx_mutex lock{.name = "cmd_cntxt", .inherit = true};
    cmd_context_t *first = nullptr;
} running;

void enter_list(cmd_context_t &context)
{
    mutex_guard guard{running.lock};
    context.next = running.first;
    running.first = &context;
}

void leave_list(const cmd_context_t &context)
{
    mutex_guard guard{running.lock};
    cmd_context_t **link = &running.first;
    while (*link != &context)
        link = &(*link)->next;
    *link = context.next;
}

bool should_stop(const cmd_context_t *context)
{
    return context && context->should_stop && context->should_stop();
}

bool run_command(cmd_context_t &context, std::vector<std::string> &words, std::string &result)
{
    std::string outer = std::exchange(context.result, {});
    bool ok = cmd_dispatch(words, context.user) == CMD_OK;
    result = std::exchange(context.result, std::move(outer));
    if (should_stop(&context))
        context.interpreter.interrupt();
    return ok;
}

// A new interpreter knows no commands yet.
bool start_interpreter(cmd_context_t &context)
{
    context.bound_commands = 0;
    if (context.interpreter.start() &&
        context.interpreter.eval(cmd_startup_script) == tcl_outcome::ok)
        return true;
    dbg_printf(
        "%s: the Tcl interpreter doesn't start; is tcl_sandbox beside the printer's program?\n",
        context.thread_name.c_str());
    return false;
}

void bind_new_commands(cmd_context_t &context)
{
    std::vector<std::string> names = cmd_names_after(context.bound_commands);
    context.bound_commands += names.size();
    context.interpreter.bind(std::move(names));
}

bool is_pending(tcl_outcome outcome)
{
    return outcome == tcl_outcome::incomplete || outcome == tcl_outcome::in_quotes;
}

// Runs the caller's text. The interpreter is started lazily, since that takes longer than all the
// rest of a boot, and restarted after a script has crashed it.
void run_text(cmd_context_t &context)
{
    if (!context.interpreter.started() && !start_interpreter(context)) {
        context.outcome = tcl_outcome::error;
        return;
    }
    bind_new_commands(context);
    context.outcome = context.is_stream ? context.interpreter.feed(context.text)
                                        : context.interpreter.eval(context.text);
    if (is_pending(context.outcome))
        return;
    cmd_context_write(context, context.interpreter.result());
    cmd_context_write(context, "\r\n\r\n");
    cmd_context_flush(&context);
}

void cmd_context_thread(std::uintptr_t argument)
{
    auto &context = *reinterpret_cast<cmd_context_t *>(argument);
    enter_list(context);
    while (tx_semaphore_get(context.wanted, TX_WAIT_FOREVER) == TX_SUCCESS && !context.stopping) {
        run_text(context);
        tx_semaphore_put(context.done);
    }
    leave_list(context);
    context.interpreter.stop();
    tx_semaphore_put(context.done);
}

// Locks the context. Returns false when it is invalid, or was destroyed meanwhile.
bool take_turn(cmd_context_t *context)
{
    return cmd_context_check(context) == 0 &&
           tx_semaphore_get(context->producer, TX_WAIT_FOREVER) == TX_SUCCESS &&
           cmd_context_check(context) == 0;
}

// Resumes the context's thread at the caller's priority, and waits until it is done.
bool hand_over(cmd_context_t &context)
{
    tx_thread_priority_change(context.thread, tx_thread_identify()->priority, nullptr);
    tx_semaphore_put(context.wanted);
    return tx_semaphore_get(context.done, TX_WAIT_FOREVER) == TX_SUCCESS;
}

tcl_outcome submit(cmd_context_t &context, std::string_view text, bool is_stream)
{
    context.text = text;
    context.is_stream = is_stream;
    return hand_over(context) ? context.outcome : tcl_outcome::error;
}

// The thread says that it is done just before it ends, and can be deleted only afterwards.
void delete_thread(tx_thread &thread)
{
    while (threads_delete(thread) != TX_SUCCESS)
        tx_thread_sleep(delete_retry_ticks);
}

}  // namespace

cmd_context_t::cmd_context_t(const char *name, cmd_user user, std::function<bool()> should_stop)
    : thread_name{std::string{"CMD:"} + name}, user{user}, should_stop{std::move(should_stop)},
      interpreter{[this](auto &words, auto &result) { return run_command(*this, words, result); }}
{
}

int cmd_context_check(const cmd_context_t *context)
{
    if (!context)
        return -1;
    if (context->cookie != CMD_CONTEXT_COOKIE)
        return -2;
    return context->tail_cookie == CMD_CONTEXT_TAIL_COOKIE ? 0 : -3;
}

cmd_context_t *cmd_context_current()
{
    const tx_thread *self = tx_thread_identify();
    mutex_guard guard{running.lock};
    cmd_context_t *context = running.first;
    while (context && &context->thread != self)
        context = context->next;
    return context;
}

bool cmd_sleep(std::uint32_t ticks)
{
    const cmd_context_t *context = cmd_context_current();
    while (ticks > 0 && !should_stop(context)) {
        std::uint32_t now = std::min(ticks, stop_check_ticks);
        tx_thread_sleep(now);
        ticks -= now;
    }
    return ticks == 0;
}

cmd_context_t *cmd_context_create(const char *name, cmd_user user,
                                  std::function<bool()> should_stop)
{
    if (!name || !*name)
        return nullptr;
    auto *context = new (mem_system) cmd_context_t{name, user, std::move(should_stop)};
    if (!context)
        return nullptr;
    if (threads_start(context->thread, context->thread_name.c_str(), cmd_context_thread,
                      {.stack_size = 20000,
                       .priority = 31,  // until a caller hands over a line
                       .time_slice = 10,
                       .argument = reinterpret_cast<std::uintptr_t>(context)}) != TX_SUCCESS) {
        mem_delete(context);
        return nullptr;
    }
    tx_semaphore_put(context->producer);
    return context;
}

int cmd_context_destroy(cmd_context_t *context)
{
    if (!take_turn(context))
        return -1;
    std::swap(context->cookie, context->tail_cookie);  // cmd_context_check() refuses it from now on
    context->stopping = true;
    hand_over(*context);
    delete_thread(context->thread);
    tx_semaphore_delete(context->producer);
    tx_semaphore_delete(context->wanted);
    tx_semaphore_delete(context->done);
    mem_delete(context);
    return 0;
}

int cmd_context_exec(cmd_context_t *context, const char *line, cmd_output output, void *user_data)
{
    if (!line || !*line || !take_turn(context))
        return -1;
    context->output = output;
    context->output_user = user_data;
    tcl_outcome outcome = submit(*context, line, false);
    tx_semaphore_put(context->producer);
    return outcome == tcl_outcome::ok ? 0 : -1;
}

int cmd_context_feed(cmd_context_t *context, const char *data, std::uint32_t length,
                     cmd_output output, void *user_data)
{
    if (!take_turn(context))
        return -1;
    context->output = output;
    context->output_user = user_data;

    int result = 0;
    std::string &held = context->held;
    for (char ch : std::string_view{data, length}) {
        held += ch;
        // Only these can complete a command, so the interpreter needn't see every character alone.
        bool ends_command = ch == '\n' || ch == ';' || ch == '\0';
        if (!ends_command && held.size() < most_held)
            continue;
        tcl_outcome outcome = submit(*context, std::exchange(held, {}), true);
        if (is_pending(outcome))
            continue;
        result = outcome == tcl_outcome::ok ? 0 : -1;
        if (result != 0)
            break;
    }
    tx_semaphore_put(context->producer);
    return result;
}

bool cmd_context_is_in_quotes(const cmd_context_t *context)
{
    return context->outcome == tcl_outcome::in_quotes;
}

bool cmd_context_redirect(const char *script, cmd_output output, void *user_data)
{
    cmd_context_t &context = *cmd_context_current();
    cmd_context_flush(&context);
    cmd_output usual_output = std::exchange(context.output, output);
    void *usual_user = std::exchange(context.output_user, user_data);
    bool ran = context.interpreter.eval(script) == tcl_outcome::ok;
    cmd_context_flush(&context);
    context.output = usual_output;
    context.output_user = usual_user;
    return ran;
}
