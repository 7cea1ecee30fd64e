/*
 * Maps the processor core's functions onto the simulated machine: waiting and masking go to it
 * directly, and clock cycles become nanoseconds at the clock that the boot word gives. The cycle
 * counter isn't stored but derived from machine time plus an offset, which a write adjusts. Faults
 * arrive in enter_fault(), which passes them to the vectors that cpu_set_vectors() kept.
 */
#include "kits/board/cpu.h"

#include "kits/board/bus.h"
#include "machine/core/core.h"

namespace {

constexpr machine::nanoseconds relax_time{200};
constexpr machine::nanoseconds counter_read_time{10};
constexpr machine::nanoseconds cache_line_time{10};

std::uint32_t counter_offset = 0;
cpu_vectors firmware_vectors;

std::uint32_t cpu_mhz()
{
    // Read once, at the first use, so the boot word must be in place by then; a later change has
    // no effect.
    static const std::uint32_t mhz = bus_read32(boot_cpu_mhz);
    return mhz;
}

std::uint32_t cycles_since_start()
{
    // Multiplies in 64 bits, then wraps at 32: at 200 MHz, 1500 ns are 300 cycles.
    return static_cast<std::uint32_t>(static_cast<std::uint64_t>(machine::now().count()) *
                                      cpu_mhz() / 1000);
}

void enter_fault(const machine::fault &fault)
{
    cpu_fault reported{.exception = static_cast<cpu_exception>(fault.kind),
                       .registers = {},
                       .frame = reinterpret_cast<const void *>(fault.frame),
                       .address = fault.address};
    std::copy(std::begin(fault.registers), std::end(fault.registers), reported.registers);
    firmware_vectors.fault(reported);
}

}  // namespace

bool cpu_irq_masked()
{
    return machine::irq_masked();
}

void cpu_set_irq_masked(bool masked)
{
    machine::set_irq_masked(masked);
}

void cpu_relax()
{
    machine::charge_computation(relax_time);
}

void cpu_spin(std::uint32_t cycles)
{
    machine::spin(machine::nanoseconds{cycles * 1000ll / cpu_mhz()});
}

void cpu_wait_for_interrupt()
{
    machine::wait_for_interrupt();
}

void cpu_stop()
{
    machine::halt();
}

std::uint32_t cpu_read_cycle_counter()
{
    machine::step(counter_read_time);
    return cycles_since_start() + counter_offset;
}

void cpu_write_cycle_counter(std::uint32_t value)
{
    counter_offset = value - cycles_since_start();
}

void cpu_maintain_cache(std::uint32_t size)
{
    // Rounds up to whole lines: 33 bytes count as 2 lines, 20 ns.
    machine::step((size + cpu_cache_line_size - 1) / cpu_cache_line_size * cache_line_time);
}

void cpu_set_vectors(const cpu_vectors &vectors)
{
    firmware_vectors = vectors;
    // Without a fault handler enter_fault() isn't installed, as it would call a null pointer.
    machine::set_vectors({.irq = vectors.irq, .fault = vectors.fault ? enter_fault : nullptr});
}

cpu_frame cpu_next_frame(const void *frame)
{
    // A frame holds the caller's frame pointer and the return address.
    struct saved {
        const saved *caller;
        const void *return_address;
    };
    auto address = reinterpret_cast<std::uintptr_t>(frame);
    // Checked before the read below, because the chain may end in any value.
    if (address > UINT32_MAX || address % alignof(saved) != 0 ||
        !board_is_memory(static_cast<std::uint32_t>(address), sizeof(saved)))
        return {nullptr, 0};
    const auto &here = *static_cast<const saved *>(frame);
    auto return_address = reinterpret_cast<std::uintptr_t>(here.return_address);
    return {here.caller, static_cast<std::uint32_t>(return_address)};
}
