// outside.h: calls that the host may block: sockets, and libraries that do their own input and
// output.
//
// The call runs on a host thread that belongs to the calling firmware thread, with all that the
// library keeps for a thread. The firmware thread waits meanwhile and the others go on. When it is
// deleted amid the call, that ends on its own, and may still use the thread's stack.
#pragma once

#include <functional>

// Runs `call` outside and returns when it has ended. Exceptions don't cross. In an interrupt
// handler or a timer's callback this is misuse: it is reported, and the core stands still during
// the call.
void outside_call(const std::function<void()> &call);

// Within `call`: runs `callback` in the firmware thread that made the outside call, where it may
// use all of the firmware, outside calls too. It must not wait in the kernel while the library
// holds a lock of its own.
void step_inside(const std::function<void()> &callback);

// Whether this runs on a host thread of an outside call.
bool is_outside();
