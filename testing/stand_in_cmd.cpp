// Until common/cmd and common/utils/threads exist.
#include "common/cmd/cmd.h"
#include "common/utils/threads/threads.h"

// Reports success but keeps neither the name nor the handler, so nothing registered here can be
// run later.
int cmd_register(const char *, const char *, const char *, const char *, cmd_handler)
{
    return CMD_OK;
}

int cmd_printf(const char *, ...)
{
    return 0;
}

int cmd_append_result(const char *, ...)
{
    return 0;
}

// Passes its arguments on unchanged and returns the kernel's own status, so callers see the
// kernel's errors directly.
tx_status threads_create(tx_thread &thread, const char *name, tx_entry entry,
                         std::uintptr_t argument, std::uint32_t stack_size, unsigned priority,
                         unsigned threshold, std::uint32_t time_slice, bool auto_start)
{
    return tx_thread_create(thread, name, entry, argument, stack_size, priority, threshold,
                            time_slice, auto_start);
}
