// scanvar_stack.cpp: the scan task's stack of settings: the running scan's, and above it those of a
// calibration.
#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/settings/scanvar_parts.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/guards.h"

namespace {

scanvar *stack[SCANVAR_STACK_MAX];
int stack_top = 0;

void check_caller()
{
    DBG_ASSERT_TEXT("pthread_equal( pthread_self(), scantask_get_id())", scantask_is_self());
}

}  // namespace

bool scanvar_is_stacked(const scanvar *sv)
{
    return std::find(stack, stack + stack_top, sv) != stack + stack_top;
}

void scanvar_push(scanvar *sv)
{
    check_caller();
    scanvar_sanity(sv);
    DBG_ASSERT(sv->id > 0);
    DBG_ASSERT_VALUE(stack_top < SCANVAR_STACK_MAX, stack_top);
    scanlog_print2("%s %d %p\n", __func__, sv->id, sv);
    stack[stack_top++] = sv;
}

scanvar *scanvar_pop()
{
    check_caller();
    DBG_ASSERT(stack_top > 0);
    scanvar *sv = std::exchange(stack[--stack_top], nullptr);
    DBG_ASSERT(sv->id > 0);
    scanlog_print2("%s %d %p\n", __func__, sv->id, sv);
    return scanvar_sanity(sv);
}

scanvar *scanvar_peek()
{
    if (stack_top == 0)
        return nullptr;
    scanvar_check(stack[stack_top - 1]);
    return stack[stack_top - 1];
}

scanvar &scanvar_current()
{
    DBG_ASSERT(stack_top > 0);
    return *scanvar_peek();
}

void scanvar_print_stack()
{
    // The scan task may be about to take one off, and to delete it.
    irq_guard masked;
    for (int i = stack_top - 1; i >= 0; --i)
        scanvar_print(*stack[i]);
}
