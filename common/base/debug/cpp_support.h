// cpp_support.h: the C++ run time's handlers for fatal errors. Each ends in an assertion, since
// there is no operating system to return to.
#pragma once

// Installs the handler for uncaught exceptions.
void cpp_install_terminate_handler();
[[noreturn]] void cpp_terminate_handler();
