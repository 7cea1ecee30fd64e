#include "machine/core/memory.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <link.h>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

#include "machine/core/core.h"
#include "machine/core/sanitizer.h"

#if defined(MACHINE_ADDRESS_SANITIZER)
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#endif

namespace machine {
namespace {

constexpr std::size_t page_size = 4096;
const std::size_t guard_size = sysconf(_SC_PAGESIZE);  // ARM64 hosts may have larger pages
constexpr std::size_t smallest_stack = 512 * 1024;     // the host's libraries need that much
constexpr std::uintptr_t stacks_end = 0x7FFF8000;

struct range {
    std::uintptr_t from = 0, to = 0;

    bool holds(std::uintptr_t address, std::size_t size) const
    {
        return address >= from && address <= to && size <= to - address;
    }
};

struct {
    range image;  // of the program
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
        std::exit(no_memory_status);
    }
    return static_cast<std::byte *>(place);
}

// Everything that is loaded below the RAM is part of the image: the program and, in tests, the
// libraries that hold the firmware and the interpreter.
int add_to_image(dl_phdr_info *object, std::size_t, void *)
{
    for (const auto &segment : std::span{object->dlpi_phdr, object->dlpi_phnum}) {
        std::uintptr_t start = object->dlpi_addr + segment.p_vaddr;
        if (segment.p_type != PT_LOAD || start >= ram_base)
            continue;
        auto &[from, to] = memory.image;
        from = from == 0 ? start : std::min(from, start);
        to = std::max(to, start + segment.p_memsz);
    }
    return 0;
}

int make_fill_file()
{
    int file = memfd_create("stack fill", MFD_CLOEXEC);
    std::vector<std::byte> fill(smallest_stack, stack_fill);
    if (file < 0 || write(file, fill.data(), fill.size()) != static_cast<ssize_t>(fill.size())) {
        std::perror("The stacks can't be filled");
        std::exit(no_memory_status);
    }
    return file;
}

// Writes only to the pages that the thread has used. Dropping them would show the fill too, but
// the page faults that follow are slow, and the web server starts a thread for each connection.
void refill(std::span<std::byte> stack)
{
    std::array<std::byte, page_size> unused;
    unused.fill(stack_fill);
    for (std::size_t at = 0; at < stack.size(); at += page_size) {
        if (std::memcmp(&stack[at], unused.data(), page_size) != 0)
            std::memcpy(&stack[at], unused.data(), page_size);
    }
}

}  // namespace

void fit_ram(std::uint32_t size)
{
    dl_iterate_phdr(add_to_image, nullptr);
    memory.ram = {map(ram_base, size, -1), size};
    memory.next_stack = ram_base + size + guard_size;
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
        std::exit(no_memory_status);
    }
    std::uintptr_t start = memory.next_stack;
    // Pages of the file are copied on write, so an untouched stack costs nothing. A guard page
    // below each stack catches overflows.
    for (std::size_t at = 0; at < size; at += smallest_stack)
        map(start + at, smallest_stack, memory.fill_file);
    memory.next_stack += size + guard_size;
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
    return range{ram_base, memory.next_stack}.holds(address, size) ||
           memory.image.holds(address, size);
}

}  // namespace machine
