// cpp_support.h: what the language's run time calls when a program can't go on. Each way ends in an
// assertion, since there is no system to return to.
#pragma once

// Has an exception that nobody catches end here.
void cpp_install_terminate_handler();
[[noreturn]] void cpp_terminate_handler();
