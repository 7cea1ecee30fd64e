#include "machine/core/memory.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

#include "machine/core/sanitizer.h"

#if defined(MACHINE_ADDRESS_SANITIZER)
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#endif

extern "C" const char __executable_start, end;  // the linker's: the bounds of the program's image

namespace machine {
namespace {

constexpr std::size_t page = 4096;
constexpr std::size_t smallest_stack = 512 * 1024;  // the host's libraries need that much
constexpr std::uintptr_t stacks_end = 0x7FFF8000;

struct {
    std::span<std::byte> ram;
    std::uintptr_t next_stack = 0;
    std::vector<std::span<std::byte>> free_stacks;
    int fill_file = -1;  // as long as the smallest stack, and full of stack_fill
} memory;

std::byte *map(std::uintptr_t address, std::size_t size, int file)
{
    int flags = MAP_PRIVATE | MAP_NORESERVE | (file < 0 ? MAP_ANONYMOUS : 0);
    void *place = mmap(reinterpret_cast<void *>(address), size, PROT_READ | PROT_WRITE,
                       flags | MAP_FIXED_NOREPLACE, file, 0);
    if (place != reinterpret_cast<void *>(address)) {
        std::perror("The board's memory can't be placed");
        std::exit(2);
    }
    return static_cast<std::byte *>(place);
}

int make_fill_file()
{
    int file = memfd_create("stack fill", MFD_CLOEXEC);
    std::vector<std::byte> fill(smallest_stack, stack_fill);
    if (file < 0 || write(file, fill.data(), fill.size()) != static_cast<ssize_t>(fill.size())) {
        std::perror("The stacks can't be filled");
        std::exit(2);
    }
    return file;
}

// Writes only to the pages that the thread has used. Dropping them would show the fill too, but
// the page faults that follow are slow, and the web server starts a thread for each connection.
void refill(std::span<std::byte> stack)
{
    std::array<std::byte, page> unused;
    unused.fill(stack_fill);
    for (std::size_t at = 0; at < stack.size(); at += page) {
        if (std::memcmp(&stack[at], unused.data(), page) != 0)
            std::memcpy(&stack[at], unused.data(), page);
    }
}

}  // namespace

void fit_ram(std::uint32_t size)
{
    memory.ram = {map(ram_base, size, -1), size};
    memory.next_stack = ram_base + size + page;
    memory.fill_file = make_fill_file();
#if defined(MACHINE_ADDRESS_SANITIZER)
    __lsan_register_root_region(memory.ram.data(), size);  // the firmware keeps host pointers there
#endif
}

std::span<std::byte> ram()
{
    return memory.ram;
}

std::span<std::byte> take_stack(std::size_t size)
{
    size = std::max<std::size_t>((size + smallest_stack - 1) / smallest_stack, 1) * smallest_stack;
    for (auto &stack : memory.free_stacks) {
        if (stack.size() != size)
            continue;
        auto found = stack;
        stack = memory.free_stacks.back();
        memory.free_stacks.pop_back();
        return found;
    }
    if (memory.next_stack + size > stacks_end) {
        std::fputs("No room for another stack\n", stderr);
        std::exit(2);
    }
    std::uintptr_t start = memory.next_stack;
    // Pages of the file are copied on write, so an untouched stack costs nothing. A guard page
    // below each stack catches overflows.
    for (std::size_t at = 0; at < size; at += smallest_stack)
        map(start + at, smallest_stack, memory.fill_file);
    memory.next_stack += size + page;
    return {reinterpret_cast<std::byte *>(start), size};
}

void give_stack_back(std::span<std::byte> stack)
{
#if defined(MACHINE_ADDRESS_SANITIZER)
    __asan_unpoison_memory_region(stack.data(), stack.size());
#endif
    refill(stack);
    memory.free_stacks.push_back(stack);
}

bool is_memory(std::uint32_t address, std::uint32_t size)
{
    auto inside = [&](std::uintptr_t from, std::uintptr_t to) {
        return address >= from && address <= to && size <= to - address;
    };
    return inside(ram_base, memory.next_stack) ||
           inside(reinterpret_cast<std::uintptr_t>(&__executable_start),
                  reinterpret_cast<std::uintptr_t>(&end));
}

}  // namespace machine
