// cpp_support.h: what the C++ run time does with an exception that nobody catches. It fails an
// assertion, since there is no operating system to return to.
#pragma once

// Makes the run time call the handler below.
void cpp_install_terminate_handler();
[[noreturn]] void cpp_terminate_handler();
