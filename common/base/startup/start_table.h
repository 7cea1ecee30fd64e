// start_table.h: the services that a folder starts, in their order.
//
// A start function creates a service's objects, threads and commands. It runs in the thread
// "initTh"; the threads that it creates then wait for all other services in SysWaitForInit(). The
// product's start-up lists the tables. An entry that needs one above it says so.
#pragma once

#include <span>

using start_table = std::span<void (*const)()>;
