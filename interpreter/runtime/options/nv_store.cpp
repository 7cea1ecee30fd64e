#include "interpreter/runtime/options/nv_store.h"

#include <array>
#include <cstring>

#include "interpreter/runtime/debug/dbg.h"

namespace {

constexpr int capacity = 8192;

struct {
    std::array<unsigned char, capacity> bytes;
    int open_size;  // 0: not open
} store;

}  // namespace

int NVPrologue(int size)
{
    DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "NVPrologue: initializing %d bytes of NVRAM\n", size);
    if (size <= 0 || size > capacity)
        return 0;
    store.bytes.fill(0);
    store.open_size = size;
    DBGprint(DBGSYSTEM, DBGSYSTEM_SETTINGS, "NVPrologue: complete\n");
    return 1;
}

void NVEpilogue()
{
    DBGwarn(DBG, "NVEpilogue: called ... why\n");
}

void NVReadBytes(int offset, void *buffer, int count)
{
    if (offset < 0 || count < 0 || offset > store.open_size - count) {
        DBGwarn(DBG, "NVReadBytes: Illegal offset (%d)\n", offset);
        return;
    }
    std::memcpy(buffer, store.bytes.data() + offset, count);
}

void NVWriteBytes(int offset, const void *data, int count)
{
    if (!store.open_size || offset < 0 || count < 0 || offset > capacity - count) {
        DBGwarn(DBG, "NVWriteBytes: Illegal offset %d\n", offset);
        DBGstop();
    }
    std::memcpy(store.bytes.data() + offset, data, count);
}
