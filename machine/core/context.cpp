/*
 * Switches between contexts with Boost.Context's jumps. switch_to() has the running context save
 * its host state in leave(), then jumps; on the other side arrive() records where the previous one
 * stopped and restores its own state. A new context enters through begin() instead of returning
 * from a jump. The default constructor must have adopted the running code before the first switch,
 * because `current` is null until then.
 */
#include "machine/core/context.h"

#include <cerrno>
#include <cstring>
#include <cxxabi.h>
#include <pthread.h>

#include <boost/context/detail/fcontext.hpp>

#include "machine/core/core.h"
#include "machine/core/sanitizer.h"

#if defined(MACHINE_ADDRESS_SANITIZER)
#include <sanitizer/common_interface_defs.h>
#endif

namespace machine {

// Where the previous context left off, and which it was.
struct transfer {
    boost::context::detail::transfer_t raw;
};

namespace {

context *current = nullptr;

std::span<std::byte> host_stack()
{
    pthread_attr_t attributes;
    void *low = nullptr;
    std::size_t size = 0;
    pthread_getattr_np(pthread_self(), &attributes);
    pthread_attr_getstack(&attributes, &low, &size);
    pthread_attr_destroy(&attributes);
    return {static_cast<std::byte *>(low), size};
}

}  // namespace

context &context::running()
{
    return *current;
}

// A further context made this way runs on the stack of the current one; the first takes the host
// thread's.
context::context() : stack_{current ? current->stack_ : host_stack()}
{
    current = this;
}

context::context(std::span<std::byte> stack, entry start, void *argument)
    : stack_{stack}, start_{start}, argument_{argument}
{
    using namespace boost::context::detail;
    // Stacks grow downwards, so this wants the upper end.
    position_ = make_fcontext(stack.data() + stack.size(), stack.size(),
                              [](transfer_t from) { begin(transfer{from}); });
}

void context::begin(const transfer &from)
{
    // Backtraces end here: this function has no caller to return to.
    auto frame = static_cast<void **>(__builtin_frame_address(0));
    frame[0] = frame[1] = nullptr;

    context &self = *current;
    self.arrive(from);
    self.start_(self.argument_);
    __builtin_trap();  // there is nothing to return to
}

void context::switch_to()
{
    context &self = *current;
    if (this == &self)
        return;
    self.frame_ = __builtin_frame_address(0);
    self.leave(*this);
    // Set before the jump, because begin() finds its own context through it.
    current = this;
    // The jump returns only when somebody switches back, so arrive() then belongs to `self` again.
    self.arrive(transfer{boost::context::detail::jump_fcontext(position_, &self)});
}

void context::leave([[maybe_unused]] const context &next)
{
    host_.error_number = errno;
    std::memcpy(host_.exceptions, abi::__cxa_get_globals(), sizeof host_.exceptions);
    irq_masked_ = irq_masked();
#if defined(MACHINE_ADDRESS_SANITIZER)
    __sanitizer_start_switch_fiber(&sanitizer_stack_, next.stack_.data(), next.stack_.size());
#endif
}

void context::arrive(const transfer &from)
{
#if defined(MACHINE_ADDRESS_SANITIZER)
    __sanitizer_finish_switch_fiber(sanitizer_stack_, nullptr, nullptr);
#endif
    context &previous = *static_cast<context *>(from.raw.data);
    // Only the side that is jumped to learns where the other stopped, so it stores the position
    // for it.
    previous.position_ = from.raw.fctx;
    position_ = nullptr;
    frame_ = nullptr;
    // Sets the mask without taking interrupts, which would otherwise run before the exception
    // record and errno are back.
    restore_irq_mask(irq_masked_);
    std::memcpy(abi::__cxa_get_globals(), host_.exceptions, sizeof host_.exceptions);
    errno = host_.error_number;
}

}  // namespace machine
