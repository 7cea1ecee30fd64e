/*
 * Sends each file call to a device from a linked list, and passes memory and time calls on to the
 * system. A file call looks up its table by path or descriptor, and the first lookup adds the
 * unified file system to the list, so no setup call is needed before. Both lookups return the head
 * of the list, whatever they are asked for. A device reports failures through gloss_set_errno(),
 * which keeps them per thread for gloss_errno().
 */
#include "common/files/syscalls/gloss.h"

#include <cerrno>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/files/syscalls/device.h"
#include "kits/board/cpu.h"
#include "kits/posix/posix.h"

namespace {

struct {
    gloss_device_ops_t *devices = nullptr;
    // Keeps the file system from being added twice. A second time would link the last device to
    // itself, and the next walk to the end of the list would never finish.
    bool file_system_added = false;
    // Takes the error when tx_thread_identify() finds no current thread.
    int error_outside_threads = 0;
} gloss;

int find_first(gloss_device_ops_t **table)
{
    if (!gloss.file_system_added) {
        gloss_add_device_table(&gloss_file_system);
        gloss.file_system_added = true;
    }
    *table = gloss.devices;
    return 0;
}

const gloss_device_ops_t &device_for(const char *path)
{
    // Starts as null so that the assertion notices a lookup that stored nothing.
    gloss_device_ops_t *op_table = nullptr;
    gloss_table_for_path(path, &op_table);
    DBG_ASSERT_TEXT("NULL != op_table", op_table);
    return *op_table;
}

const gloss_device_ops_t &device_for(int descriptor)
{
    gloss_device_ops_t *op_table = nullptr;
    gloss_table_for_fd(descriptor, &op_table);
    DBG_ASSERT_TEXT("NULL != op_table", op_table);
    return *op_table;
}

// Returns a reference so that setting and reading an error choose the word by the same rule.
int &error_word()
{
    tx_thread *thread = tx_thread_identify();
    return thread ? thread->error : gloss.error_outside_threads;
}

}  // namespace

// --- devices

gloss_device_ops_t *gloss_add_device_table(gloss_device_ops_t *table)
{
    DBG_ASSERT_TEXT("NULL != table", table);
    // The walk below stops at a null link, so the new last device must not bring an old one along.
    table->next = nullptr;
    if (!gloss.devices) {
        gloss.devices = table;
        return table;
    }
    gloss_device_ops_t *last = gloss.devices;
    while (last->next)
        last = last->next;
    last->next = table;
    return last;
}

int gloss_table_for_path(const char *path, gloss_device_ops_t **table)
{
    DBG_ASSERT_TEXT("NULL != path", path);
    return find_first(table);
}

int gloss_table_for_fd(int, gloss_device_ops_t **table)
{
    return find_first(table);
}

void gloss_set_errno(int code)
{
    // Both are set because gloss_errno() reads the thread's word, while code written for the C
    // library looks at errno.
    error_word() = code;
    errno = code;
}

int gloss_errno()
{
    return error_word();
}

// --- files

// New files get mode 0. Nothing checks permissions.
int gloss_open(const char *path, int flags)
{
    return device_for(path).open(path, flags, 0);
}
int gloss_creat(const char *path)
{
    return gloss_open(path, gloss_write_only | gloss_create | gloss_truncate);
}
int gloss_close(int descriptor)
{
    return device_for(descriptor).close(descriptor);
}
int gloss_read(int descriptor, void *buffer, std::uint32_t length)
{
    return device_for(descriptor).read(descriptor, buffer, length);
}
int gloss_write(int descriptor, const void *buffer, std::uint32_t length)
{
    return device_for(descriptor).write(descriptor, buffer, length);
}
std::int32_t gloss_lseek(int descriptor, std::int32_t offset, int whence)
{
    return device_for(descriptor).lseek(descriptor, offset, whence);
}
int gloss_ftruncate(int descriptor, std::int32_t length)
{
    return device_for(descriptor).ftruncate(descriptor, length);
}
bool gloss_isatty(int descriptor)
{
    // Decided by the number alone, without asking a device or setting an error.
    return descriptor >= 0 && descriptor <= 2;
}

int gloss_stat(const char *path, gloss_stat_t *status)
{
    return device_for(path).stat(path, status);
}
int gloss_fstat(int descriptor, gloss_stat_t *status)
{
    return device_for(descriptor).fstat(descriptor, status);
}

int gloss_unlink(const char *path)
{
    return device_for(path).unlink(path);
}
int gloss_rename(const char *old_path, const char *new_path)
{
    // The old path alone picks the device, which then gets both paths.
    return device_for(old_path).rename(old_path, new_path);
}
int gloss_mkdir(const char *path, std::uint32_t mode)
{
    return device_for(path).mkdir(path, mode);
}
int gloss_rmdir(const char *path)
{
    return device_for(path).rmdir(path);
}
int gloss_chmod(const char *path, std::uint32_t mode)
{
    return device_for(path).chmod(path, mode);
}
int gloss_utime(const char *path, std::uint32_t accessed, std::uint32_t modified)
{
    return device_for(path).utime(path, accessed, modified);
}

// --- memory

void *gloss_malloc(std::uint32_t size)
{
    return mem_malloc(size);
}
void *gloss_calloc(std::uint32_t count, std::uint32_t size)
{
    return mem_calloc(count, size);
}
void *gloss_realloc(void *block, std::uint32_t size)
{
    return mem_realloc(block, size);
}
void gloss_free(void *block)
{
    mem_free(block);
}

// --- time

int gloss_gettimeofday(gloss_time_t *time)
{
    px_time now = px_clock();
    // The division rounds down: 1999999 nanoseconds become 1999 microseconds.
    if (time)
        *time = {now.seconds, now.nanoseconds / 1000};
    return 0;
}

std::uint32_t gloss_times(gloss_times_t *times)
{
    // Read once, so the result and the four times agree. The counter has 32 bits and wraps; an
    // unsigned difference survives one wrap, as 0x10 - 0xFFFFFFF0 gives 0x20.
    std::uint32_t cycles = cpu_read_cycle_counter();
    if (times)
        *times = {cycles, cycles, cycles, cycles};
    return cycles;
}

void gloss_cmd_register()
{
    // The tests are switched off in the product, and the command only says that it failed.
    int cmd_res = cmd_register("gloss_test", "command line for libgloss test related commands",
                               "gettimeofday|times|printf|file [<temp filename>] -- run gloss test",
                               nullptr, [](int, char **) { return CMD_ERROR; });
    DBG_ASSERT_VALUE(CMD_OK == cmd_res, cmd_res);
}
