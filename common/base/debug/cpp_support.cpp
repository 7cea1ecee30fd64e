#include "common/base/debug/cpp_support.h"

#include <exception>

#include "common/base/debug/assert.h"

void cpp_install_terminate_handler()
{
    std::set_terminate(cpp_terminate_handler);
}

void cpp_terminate_handler()
{
    dbg_assert("0", __FILE__, __LINE__);
}

void cpp_abort()
{
    dbg_assert("System called abort", __FILE__, __LINE__);
}

void cpp_exit(int code)
{
    dbg_assert_value("System called _exit", __FILE__, __LINE__, static_cast<std::uint32_t>(code));
}
