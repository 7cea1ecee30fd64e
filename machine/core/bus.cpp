/*
 * Finds the block that answers at an address and passes the access on to its registers or bytes.
 * The attach functions fill one map, which find_block() searches for the core's accesses and the
 * devices' alike. The core's path spends simulated time first and ends in a data abort where
 * nothing fits. The devices' path tries RAM first, spends no time, and reports a misuse instead.
 */
#include "machine/core/bus.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>

#include "machine/core/core.h"
#include "machine/core/memory.h"

namespace machine {
namespace {

constexpr nanoseconds register_access = 40ns;

// One stretch of addresses: registers, or bytes.
struct block {
    std::uint32_t base = 0;
    std::uint32_t size = 0;
    // A block has either registers or bytes, and owns neither.
    device *registers = nullptr;
    const std::byte *bytes = nullptr;
    std::byte *writable_bytes = nullptr;  // the same bytes; null for read-only memory

    bool is_writable() const { return registers || writable_bytes; }
};

// Nothing takes a block out again; attaching at the same base replaces it.
struct {
    std::map<std::uint32_t, block> blocks;  // by base
    block *last = nullptr;                  // drivers poll: the next access mostly goes there again
    unsigned misuses = 0;
} bus;

// Null where nothing answers.
block *find_block(std::uint32_t address, unsigned bytes)
{
    auto holds = [=](const block &candidate) {
        // An address below the base wraps to a huge offset and fails the size test: 0xFD000000
        // against base 0xFD000120 gives 0xFFFFFEE0. The second test subtracts, so it can't
        // overflow; 4 bytes at offset 0xFFE of a 0x1000 block are refused, as only 2 are left.
        std::uint32_t offset = address - candidate.base;
        return offset < candidate.size && bytes <= candidate.size - offset;
    };
    if (bus.last && holds(*bus.last))
        return bus.last;
    // The block before the first higher base is the only candidate, so blocks must not overlap.
    // For 0xF9800540 that is the timer at 0xF9800500, whose 0x40 bytes end just there, so nothing
    // answers.
    auto next = bus.blocks.upper_bound(address);
    if (next == bus.blocks.begin())
        return nullptr;
    block &found = std::prev(next)->second;
    if (!holds(found))
        return nullptr;
    bus.last = &found;
    return &found;
}

std::uint32_t read_block(const block &where, std::uint32_t address, unsigned bytes)
{
    std::uint32_t offset = address - where.base;
    if (where.registers) {
        // A narrow read still reads the whole register, with any side effect that has. One byte at
        // offset 6 reads the word at 4, shifts it by 16 and keeps 0xFF. `bytes` must not be 0, or
        // the mask's shift would be 32.
        std::uint32_t word = where.registers->read(offset & ~3u);
        unsigned shift = offset % 4 * 8;
        std::uint32_t mask = ~0u >> (32 - bytes * 8);
        return (word >> shift) & mask;
    }
    std::uint32_t value = 0;
    std::memcpy(&value, where.bytes + offset, bytes);
    return value;
}

void write_block(const block &where, std::uint32_t address, std::uint32_t value, unsigned bytes)
{
    // Callers check is_writable() first, since read-only bytes have no pointer to write through.
    std::uint32_t offset = address - where.base;
    if (where.registers)
        where.registers->write(offset & ~3u, value);
    else
        std::memcpy(where.writable_bytes + offset, &value, bytes);
}

std::byte *memory_at(std::uint32_t address)
{
    // Simulated RAM lies at the same address in the host's process, so a cast is enough once
    // is_memory() has agreed.
    return reinterpret_cast<std::byte *>(static_cast<std::uintptr_t>(address));
}

void report_no_memory(const char *device_name, std::uint32_t address, std::uint32_t size)
{
    report_misuse(device_name, "told to work on %u bytes at 0x%08x, which is no memory", size,
                  address);
}

void attach_block(const block &added)
{
    bus.blocks[added.base] = added;
    // The remembered block might cover addresses of the new one and would go on answering for
    // them.
    bus.last = nullptr;
}

}  // namespace

void attach(std::uint32_t base, std::uint32_t size, device &registers)
{
    attach_block({.base = base, .size = size, .registers = &registers});
}

void attach_memory(std::uint32_t base, std::span<std::byte> bytes)
{
    attach_block({.base = base,
                  .size = static_cast<std::uint32_t>(bytes.size()),
                  .bytes = bytes.data(),
                  .writable_bytes = bytes.data()});
}

void attach_read_only_memory(std::uint32_t base, std::span<const std::byte> bytes)
{
    attach_block(
        {.base = base, .size = static_cast<std::uint32_t>(bytes.size()), .bytes = bytes.data()});
}

std::uint32_t read_bus(std::uint32_t address, unsigned bytes)
{
    // Time passes before the lookup, so events and interrupts that are due take effect before the
    // value is read. Their code may use the bus too and change bus.last.
    step(register_access);
    block *where = find_block(address, bytes);
    if (!where)
        raise_data_abort(address);
    return read_block(*where, address, bytes);
}

void write_bus(std::uint32_t address, std::uint32_t value, unsigned bytes)
{
    step(register_access);
    block *where = find_block(address, bytes);
    // The write below relies on raise_data_abort() not returning, as `where` may be null.
    if (!where || !where->is_writable())
        raise_data_abort(address);
    write_block(*where, address, value, bytes);
}

std::optional<std::uint32_t> device_read(const char *device_name, std::uint32_t address,
                                         unsigned bytes)
{
    if (is_memory(address, bytes)) {
        std::uint32_t value = 0;
        std::memcpy(&value, memory_at(address), bytes);
        return value;
    }
    if (block *where = find_block(address, bytes))
        return read_block(*where, address, bytes);
    report_no_memory(device_name, address, bytes);
    return {};
}

bool device_write(const char *device_name, std::uint32_t address, std::uint32_t value,
                  unsigned bytes)
{
    if (is_memory(address, bytes)) {
        std::memcpy(memory_at(address), &value, bytes);
        return true;
    }
    if (block *where = find_block(address, bytes); where && where->is_writable()) {
        write_block(*where, address, value, bytes);
        return true;
    }
    report_no_memory(device_name, address, bytes);
    return false;
}

std::span<std::byte> device_memory(const char *device_name, std::uint32_t address,
                                   std::uint32_t size)
{
    // Attached blocks don't count here, not even plain bytes: the caller gets a span at the
    // address itself.
    if (is_memory(address, size))
        return {memory_at(address), size};
    report_no_memory(device_name, address, size);
    return {};
}

void report_misuse(const char *device_name, const char *format, ...)
{
    ++bus.misuses;
    std::fprintf(stderr, "%s: ", device_name);
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
    std::fputc('\n', stderr);
}

unsigned misuse_count()
{
    // Counts from the program's start; nothing sets it back.
    return bus.misuses;
}

}  // namespace machine
