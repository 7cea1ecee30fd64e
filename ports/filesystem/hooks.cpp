// hooks.cpp: what the file-system kit gets from the kernel and the memory manager.
#include "kits/filesystem/hooks.h"

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"

namespace {

// The file-system kit gets a pointer to `kernel`. When it deletes that, the list finds the record.
struct kit_semaphore {
    tx_semaphore kernel;
    kit_semaphore *next = nullptr;
};

struct {
    kit_semaphore *first = nullptr;  // the list of all semaphores
    int error = 0;  // exact while the unified file system lets one call pass at a time
} hooks;

}  // namespace

tx_semaphore *fskit_semaphore_create(const char *name, std::uint32_t count)
{
    auto *made = new (mem_system) kit_semaphore;
    DBG_ASSERT(made);
    tx_status Result = tx_semaphore_create(made->kernel, name, count);
    DBG_ASSERT_VALUE(Result == TX_SUCCESS, Result);
    kit_semaphore **link = &hooks.first;
    while (*link)
        link = &(*link)->next;
    *link = made;
    return &made->kernel;
}

tx_status fskit_semaphore_obtain(tx_semaphore *semaphore, std::uint32_t wait)
{
    return tx_semaphore_get(*semaphore, wait);
}

tx_status fskit_semaphore_release(tx_semaphore *semaphore)
{
    return tx_semaphore_put(*semaphore);
}

void fskit_semaphore_delete(tx_semaphore *semaphore)
{
    tx_semaphore_delete(*semaphore);
    for (kit_semaphore **link = &hooks.first; *link; link = &(*link)->next) {
        if (&(*link)->kernel != semaphore)
            continue;
        kit_semaphore *deleted = *link;
        *link = deleted->next;
        mem_delete(deleted);
        return;
    }
}

void fskit_error_set(int code)
{
    hooks.error = code;
}

int fskit_error_get()
{
    return hooks.error;
}

// The board has no clock that tells the time of day, and files don't wait for a time server.
void fskit_date_and_time(std::uint16_t *date, std::uint16_t *time)
{
    *date = 0;
    *time = 0;
}
