#include "common/base/memory/memory_commands.h"

#include <bit>

#include "common/base/debug/dbg.h"
#include "common/base/memory/allocation_log.h"
#include "common/base/memory/heap.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/shell/cmd.h"
#include "common/base/shell/context.h"
#include "common/base/text/str.h"
#include "kits/board/bus.h"

namespace {

mlimiter_t *system_limiter()
{
    return mlimiter_by_name("syslimiter");
}

// Reads the only argument, an amount of memory in units of so many bytes.
bool read_amount(int argc, char **argv, std::uint32_t unit, std::uint32_t &bytes)
{
    std::uint32_t amount;
    if (argc != 2 || str_to_u32(argv[1], &amount) != 0 || amount > UINT32_MAX / unit)
        return false;
    bytes = amount * unit;
    return true;
}

// --- heaps and limiters

int show_free_memory(int argc, char **)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    if (argc == 2)  // whatever the argument says
        heap_stats(system_limiter()->ms);
    cmd_append_result("%ld", mem_get_heap_free_size(nullptr));
    return CMD_OK;
}

int dump_memory(int argc, char **argv)
{
    constexpr std::uint32_t most_verbose = 3;
    if (argc > 3)
        return CMD_USAGE_ERROR;
    mlimiter_t *limiter = nullptr;
    // No name of a limiter begins with a digit, so the first character decides.
    if (argc > 1 && argv[1][0] == '1') {
        cmd_printf("Dumping uncached limiter/heap\n");
        limiter = mlimiter_by_name("uncached");
    } else if (argc > 1 && argv[1][0] == '0') {
        cmd_printf("Dumping system limiter/heap\n");
    } else if (argc > 1) {
        limiter = mlimiter_by_name(argv[1]);
        if (!limiter) {
            cmd_printf("Invalid limiter argument supplied (%s)\n", argv[1]);
            return CMD_USAGE_ERROR;
        }
        cmd_printf("Using limiter %s [%p]\n", mlimiter_name(limiter), limiter);
    }
    std::uint32_t verbosity = most_verbose;
    if (argc > 2 && (str_to_u32(argv[2], &verbosity) != 0 || verbosity > most_verbose))
        return CMD_USAGE_ERROR;
    mem_dump_with_verbosity(limiter, verbosity);
    return CMD_OK;
}

int show_mallinfo(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    // The reports are log lines, so each heading must be flushed before its report.
    auto report = [](const char *heading, mlimiter_t *limiter) {
        cmd_printf(heading);
        cmd_context_flush(cmd_context_current());
        heap_mallinfo_print(limiter);
    };
    mlimiter_t *uncached = mlimiter_by_name("uncached");
    if (uncached->ms)
        report("mallinfo uncached\n", uncached);
    report("mallinfo heap\n", system_limiter());
    return CMD_OK;
}

int show_heap_state(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    for (const char *name : {"uncached", "syslimiter"}) {
        if (mlimiter_by_name(name)->ms)
            heap_mstate_info(name, mlimiter_by_name(name));
    }
    return CMD_OK;
}

int show_small_chunks(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    heap_print_smallbins(system_limiter());
    return CMD_OK;
}

int show_large_chunks(int argc, char **)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    heap_print_treebins(system_limiter(), argc == 2);
    return CMD_OK;
}

int show_limiters(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    for (int i = 0; mlimiter_t *limiter = mlimiter_by_index(i); ++i)
        mlimiter_dump(limiter);
    return CMD_OK;
}

int share_again(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    mlimiter_recompute(system_limiter());
    return CMD_OK;
}

int show_or_switch_log(int argc, char **argv)
{
    std::uint32_t number = 0;
    if (argc > 2 || (argc == 2 && str_to_u32(argv[1], &number) != 0))
        return CMD_USAGE_ERROR;
    if (argc == 1) {
        mem_log_show();
        return CMD_OK;
    }
    bool on = (number & 0xFF) != 0;  // only the lowest byte counts
    mem_log_enable(on);
    dbg_printf("memory log turn %s\n", on ? "on" : "off");
    return CMD_OK;
}

// --- blocks

int allocate_block(int argc, char **argv)
{
    std::uint32_t bytes;
    if (!read_amount(argc, argv, MiB, bytes))
        return CMD_USAGE_ERROR;
    void *block = mem_malloc(bytes);
    if (!block) {
        cmd_printf("failed to allocate %lu bytes of memory!\n", bytes);
        return CMD_ERROR;
    }
    cmd_printf("Allocated %lu bytes of memory @ %p Memory left:%lu\n", bytes, block,
               mem_get_heap_free_size(nullptr));
    cmd_append_result("%p", block);
    return CMD_OK;
}

int allocate_uncached_block(int argc, char **argv)
{
    constexpr int dma_align = 128;
    std::uint32_t bytes;
    if (!read_amount(argc, argv, KiB, bytes))
        return CMD_USAGE_ERROR;
    // Both ways to allocate can be tried: an even number of kilobytes comes as for a device, an odd
    // one as for other users of the limiter.
    bool for_dma = bytes / KiB % 2 == 0;
    void *device_address = nullptr;
    void *block = for_dma
                      ? mem_malloc_uncached(&device_address, bytes, dma_align, __FILE__, __LINE__)
                      : mem_malloc_for(mlimiter_by_name("uncached"), bytes);
    if (!block) {
        cmd_printf("failed to allocate %lu bytes of uncached memory!\n", bytes);
        return CMD_ERROR;
    }
    cmd_printf("Allocated %lu bytes of uncached memory @ vptr %p pptr %p Memory left:%lu\n", bytes,
               block, device_address, mem_get_heap_free_size(nullptr));
    cmd_append_result("%p", block);
    return CMD_OK;
}

int free_block(int argc, char **argv)
{
    std::uint32_t address;  // hexadecimal, as pointers are printed
    if (argc != 2 || str_to_u32_in_base(argv[1], 16, &address) != 0)
        return CMD_USAGE_ERROR;
    if (address == 0) {
        cmd_printf("failed to free NULL pointer!\n");
        return CMD_ERROR;
    }
    mem_free(bus_pointer_to(address));
    cmd_printf("freed pointer %lx\n", address);
    return CMD_OK;
}

// --- tests, whose blocks stay allocated to be looked at

int test_allocation(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    auto allocate = [](std::uint32_t size, int align) {
        return mem_malloc_limited(nullptr, size, align, __FILE__, __LINE__);
    };
    cmd_printf("* * * * *  M E M O R Y  M A N A G E R  T E S T  * * * * *\n");
    cmd_printf("Heap size before allocation: %lu\n", mem_get_heap_free_size(nullptr));
    allocate(1 * KiB, mem_natural_align);
    allocate(2 * KiB, mem_natural_align);
    void *resized = allocate(4 * KiB, mem_natural_align);
    allocate(1280, 16);
    allocate(256, 32);
    mem_calloc(7, 1 * KiB);
    mem_calloc_limited(nullptr, 8, 1536, 32, __FILE__, __LINE__);
    mem_dump(nullptr);
    mem_realloc(resized, 8 * KiB);
    return CMD_OK;
}

int test_limiters(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    mlimiter_test();
    return CMD_OK;
}

int test_operators(int argc, char **)
{
    if (argc > 1)
        return CMD_USAGE_ERROR;
    mlimiter_t *system = system_limiter();
    mlimiter_t *network = mlimiter_by_name("network");
    operator new(2001, system);
    void *b = operator new(1111, network);
    void *a = operator new(2222, system);
    dbg_printf(a ? "ok a\n" : "fail a \n");
    dbg_printf(b ? "ok b\n" : "fail b on first call since network isn't started.\n");
    mlimiter_start(network);
    char *m = new (network) char[36];
    dbg_printf(m ? "ok m\n" : "fail m\n");
    operator new(3333, system);
    char *dummy = new (system) char[1244];
    dbg_printf("dummy %p \n", dummy);
    if (int *along = new (system) int{42})
        dbg_printf("along %p %d\n", along, *along);
    return CMD_OK;
}

// --- any memory and any register

struct place {
    std::uint32_t address;
    std::uint32_t count_or_value;  // how many units to show, or what to write
    std::uint32_t size;            // of a unit: 1, 2 or 4 bytes
};

int read_place(int argc, char **argv, place &where)
{
    if (argc < 3 || argc > 4 || str_to_u32_in_base(argv[1], str_c_notation, &where.address) != 0 ||
        str_to_u32_in_base(argv[2], str_c_notation, &where.count_or_value) != 0 ||
        (argc == 4 && str_to_u32_in_base(argv[3], str_c_notation, &where.size) != 0))
        return CMD_USAGE_ERROR;
    if (where.size != 1 && where.size != 2 && where.size != 4) {
        cmd_printf("Word size must be 1, 2, or 4 (not %d)\n", where.size);
        return CMD_USAGE_ERROR;
    }
    if (where.address % where.size != 0) {
        cmd_printf("Address, 0x%8.8x, is not properly aligned for access of word size %d\n",
                   where.address, where.size);
        return CMD_ERROR;
    }
    return CMD_OK;
}

int show_units(const place &where, std::uint32_t count)
{
    auto unit = static_cast<cmd_dump_unit>(std::countr_zero(where.size));  // of 2^unit bytes
    return cmd_hex_dump(bus_pointer_to(where.address), count, unit, cmd_dump_hex_and_characters);
}

template <typename Unit>
void write_unit(const place &where, void (*write_register)(std::uint32_t, Unit))
{
    auto value = static_cast<Unit>(where.count_or_value);
    if (board_is_memory(where.address, sizeof value))
        *bus_pointer<Unit>(where.address) = value;
    else
        write_register(where.address, value);
}

int peek(int argc, char **argv)
{
    place where{.size = 1};
    int result = read_place(argc, argv, where);
    return result == CMD_OK ? show_units(where, where.count_or_value) : result;
}

int poke(int argc, char **argv)
{
    place where{.size = 4};
    int result = read_place(argc, argv, where);
    if (result != CMD_OK)
        return result;
    if (where.size == 1)
        write_unit(where, bus_write8);
    else if (where.size == 2)
        write_unit(where, bus_write16);
    else
        write_unit(where, bus_write32);
    return show_units(where, 1);
}

constexpr cmd_definition memory_commands[] = {
    {"memory", nullptr, nullptr, nullptr, nullptr},
    {"memory test", nullptr, nullptr, nullptr, nullptr},
    {"memory sysmem", "Retrieves the amount of free heap memory available in the system", nullptr,
     nullptr, show_free_memory, cmd_harmless},
    {"memory dump", "Dump memory allocation information", "[<limiter>=0] [<verbosity>=3]",
     "<limiter> is an optional parameter, 0 means the system limiter and is the default, 1 means "
     "the uncached limiter/heap, or pass in the name of the limiter to dump.  <verbosity> may be "
     "provided to reduce the redundancy of the memory dump.  0 removes as much redundancy as "
     "possible by reporting all allocations from the same directory, regardless of the file, to be "
     "reported on one line of the dump.  1 reports adjacent allocations from the same file on one "
     "line. 2 reports adjacent allocations from the same line of code on one line of the dump.  3 "
     "is the original and default behavior that dumps every allocation.",
     dump_memory},
    {"memory mallinfo", "Display heap malloc info", nullptr, nullptr, show_mallinfo},
    {"memory limit", "Display limiter information", nullptr, nullptr, show_limiters},
    {"memory relevel", "Run the limiter releveling routine", nullptr, nullptr, share_again},
    {"memory test base", "Run the base memory test", nullptr, nullptr, test_allocation},
    {"memory test lim", "Run the limiter memory test", nullptr, nullptr, test_limiters},
    {"memory alloc", "Allocate the desired amount of memory, specified in Megabytes", "<megabytes>",
     "megabytes is the amount of memory to allocate in megabytes.  For example if you want 1 "
     "megabyte, pass '1' as the parameter",
     allocate_block},
    {"memory free", "Free a pointer", "<pointer>",
     "pointer must be a previously allocated, valid pointer, such as one allocated with the "
     "'memory alloc' cmd",
     free_block},
    {"memory ualloc",
     "Allocate the desired amount of memory, out of the uncached region, specified in kilobytes ",
     "<kilobytes>",
     "kilobytes is the amount of memory to allocate in kilobytes.  For example if you want 1024 "
     "kilobytes, pass '1024' as the parameter.  Note this is equal to 1 megabyte",
     allocate_uncached_block},
    {"memory test cpp", "Test the operators that allocate from limiters", nullptr, nullptr,
     test_operators},
    {"memory mstateinfo", "Display heap mstate info", nullptr, nullptr, show_heap_state},
    {"memory smallbins", "Display small bins info", nullptr, nullptr, show_small_chunks},
    {"memory treebins", "Display tree bins info", nullptr, nullptr, show_large_chunks},
    {"memory logshow", "Display mem log info", nullptr, nullptr, show_or_switch_log},
};

}  // namespace

void mem_register_commands()
{
    cmd_register_all(memory_commands);
    cmd_register("peek", "Examine memory", "<address> <num words> [<word size> = 1]",
                 "<Address> should be aligned to correct boundary. Word size can be 1, 2 or 4. "
                 "Default is 1.",
                 peek);
    cmd_register("poke", "Write a 32bit value to memory", "<address> <value> [<word size> = 4]",
                 "<Address> should be aligned to correct boundary. Word size can be 1, 2 or 4. "
                 "Default is 4. Memory should be modifiable.",
                 poke);
}
