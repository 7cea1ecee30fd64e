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
