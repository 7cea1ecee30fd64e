/*
 * Gets the memory pool from the host, passes console text to it and ends the interpreter through
 * it. The exits form a chain: BIOSResetNVRAM() goes through BIOSRestart() to BIOSFatal(), and
 * that, like BIOSTerminate(), ends in BIOSExit(). `bios` remembers the size of the pool and
 * whether a fatal error is under way; BIOSPrologue() clears both and so has to run before the pool
 * is taken.
 */
#include "interpreter/runtime/bios/bios.h"

#include <cstdarg>
#include <cstdint>

#include "interpreter/host/host.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::size_t requested_pool = 72 << 20;  // the host grants what it has

struct {
    bool in_fatal = false;
    std::size_t pool_size = 0;  // 0: the host hasn't given any memory yet
} bios;

}  // namespace

void BIOSPrologue()
{
    BIOSprintf("%s%s\n%s: %s\n", productName, productVersion, productPlatform, productDate);
    bios = {};
}

int BIOSMemAlloc(void **base, std::size_t *size)
{
    if (bios.pool_size != 0)
        return 0;
    BIOSprintf("Calling BIOSMemAlloc ................................. \n");
    void *pool = nullptr;
    std::size_t granted = requested_pool;
    host().INFgetJuxheap(&pool, &granted);
    if (!pool) {
        BIOSprintf("BIOSMemAlloc:  cannot allocate %d (0x%X) bytes of memory using malloc()\n",
                   static_cast<int>(requested_pool), static_cast<unsigned>(requested_pool));
        return 0;
    }
    // Rounds the start up to a whole block and takes the loss off the size. With blocks of 64
    // bytes, a pool at 0x1007 is 7 past a boundary, so 57 bytes are skipped and the base is
    // 0x1040.
    std::size_t misalignment = reinterpret_cast<std::uintptr_t>(pool) % BLOCKSIZE;
    std::size_t skipped = misalignment ? BLOCKSIZE - misalignment : 0;
    *base = static_cast<std::uint8_t *>(pool) + skipped;
    *size = granted - skipped;
    bios.pool_size = *size;
    return 1;
}

std::size_t BIOSMemSize()
{
    return bios.pool_size;
}

void BIOSprintf(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    host().INFprint(format, arguments);
    va_end(arguments);
}

void BIOSExit(int code)
{
    BIOSprintf("BIOSExit!\n");
    // The function must not return, so the host is asked again should stop() ever come back.
    for (;;)
        host().stop(code);
}

void BIOSFatal()
{
    if (bios.in_fatal) {
        BIOSprintf("BIOSFatal: recursive BIOSFatal()!!!!!!!!\n");
        BIOSExit(1);
    }
    BIOSprintf("BIOSFatal: Terminating execution\n");
    // Set before the exit, so that a fatal error raised on the way out takes the branch above and
    // ends with code 1.
    bios.in_fatal = true;
    BIOSExit(-1);
}

void BIOSRestart()
{
    BIOSprintf("BIOSRestart: not supported\n");
    BIOSFatal();
}

void BIOSResetNVRAM()
{
    BIOSprintf("BIOSResetNVRAM: called\n");
    BIOSRestart();
}

void BIOSTerminate()
{
    BIOSprintf("BIOSTerminate: exiting!\n");
    BIOSExit(0);
}
