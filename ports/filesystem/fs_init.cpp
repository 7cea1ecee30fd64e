/*
 * Brings up volumes in the same order for memory and for drives: add to the kit, format if wanted,
 * mount, then register with the unified file system. The thread of fs_thread_start first starts
 * the kit's FAT and memory parts and then makes "/tmp"; file_system_wait_until_ready waits until
 * it is through. Drives come and go by file_system_mount_drive and file_system_unmount_drive,
 * which takes the steps back from the last one on.
 */
#include "ports/filesystem/fs_init.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "kits/filesystem/drive.h"
#include "kits/filesystem/filesystem.h"
#include "kits/filesystem/hooks.h"
#include "ports/filesystem/blunk_volume.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_FILESYSTEM);
constexpr char ram_volume[] = "tmp";

struct {
    tx_thread thread;
    bool is_ready = false;
} file_system;

void bring_up(std::uintptr_t)
{
    sys_init_wait_stage(1);
    fskit_start_fat();
    fskit_start_ram();
    // A failure doesn't stop the start-up: the stage is still reported done, and those who wait go
    // on without the volume.
    file_system_init_ram_storage(ram_volume);
    SysInitDone(1);
    file_system.is_ready = true;
}

// Uses the first partition that lies on the drive.
void choose_partition(fskit_drive &drive)
{
    constexpr int most_partitions = 4;
    fskit_partition partitions[most_partitions];
    int count = fskit_partitions(drive, partitions, most_partitions);
    if (count == 0)
        dbg_printf("FILESYS: No partitions on drive (%s)\n", drive.name);
    dbg_printf("FILESYS:  Found %d partitions on %s volume\n", count, drive.name);
    if (count == 0)
        return;
    const auto &[first_sector, sectors] = partitions[0];
    // Written as a subtraction because the sum could wrap in 32 bits; the first test keeps the
    // difference from wrapping. On 5000 sectors, 4000 from sector 100 on fit, as 4900 are left.
    // Otherwise the whole drive is used.
    if (first_sector >= drive.sectors || sectors > drive.sectors - first_sector)
        return;
    drive.first_sector = first_sector;
    drive.sectors = sectors;
}

bool mount_added_volume(const char *name, drive_content content)
{
    // A kept drive must already hold a file system. When a step here fails, the caller undoes
    // those before it.
    if (content == drive_content::erased && fskit_format(name) != 0) {
        dbg_printf("FILESYS: Unable to format to fs due to an underlying filesystem issue "
                   "ERRNO=%d\n",
                   fskit_error_get());
        return false;
    }
    dbg_printf("FILESYS: Added volume to fs %s\n", name);
    if (fskit_mount(name) != 0) {
        dbg_printf("FILESYS: Unable to mount to fs due to an underlying filesystem issue "
                   "ERRNO=%d\n",
                   fskit_error_get());
        return false;
    }
    dbg_printf("FILESYS: Mounted with fs, now need to mount with UFS partition on volume %s\n",
               name);
    if (blunk_volume_register(name) != 0) {
        dbg_printf("FILESYS: unable to mount %s with ufs\n", name);
        return false;
    }
    dbg_printf("FILESYS: Mounted with ufs volume %s now ready to use\n", name);
    return true;
}

}  // namespace

void fs_thread_start()
{
    // Comes before the thread, so that stage 1 is registered by the time the thread reports it
    // done.
    SysInitRegister(1);
    threads_start(file_system.thread, "FS_wrapper_thread", bring_up);
}

void file_system_wait_until_ready()
{
    while (!file_system.is_ready)
        tx_thread_sleep(1);
}

int file_system_init_ram_storage(const char *ram_partition_name)
{
    DBG_ASSERT_TEXT("ram_partition_name", ram_partition_name);
    struct step {
        int (*take)(const char *name);
        const char *failure;
    };
    static constexpr step steps[] = {
        {fskit_add_ram_volume, "FILESYS: %s - unable to add RAM volume.\n"},
        {fskit_format, "FILESYS: %s - Unable to format RAM volume.\n"},
        {fskit_mount, "FILESYS: %s - Failed to mount fax partition.\n"},
    };
    // The order matters: a volume must exist to be formatted, and be formatted to be mounted. The
    // first failure ends the loop and its result is returned.
    for (const step &step : steps) {
        int result = step.take(ram_partition_name);
        if (result == 0)
            continue;
        LOG_LINE(log_id, LOG_ERR, step.failure, __func__);
        return result;
    }
    return blunk_volume_register(ram_partition_name);
}

int file_system_mount_drive(fskit_drive drive, drive_content content)
{
    dbg_printf("FILESYS: Mounting |%s|\n", drive.name);
    // Narrows this function's own copy of the record, so the caller's stays whole.
    choose_partition(drive);
    if (fskit_add_fat_volume(drive) != 0) {
        dbg_printf("FILESYS: Unable to add volume to fs due to an underlying filesystem issue\n");
        return -1;
    }
    if (mount_added_volume(drive.name, content))
        return 0;
    fskit_unmount(drive.name);
    fskit_delete_fat_volume(drive.name);
    return -1;
}

int file_system_unmount_drive(const char *name, open_files files)
{
    constexpr int something_is_open = -2;
    // Unregistering comes first, so no new calls reach the volume while it is taken down, and a
    // refusal leaves the mount as it is.
    if (blunk_volume_unregister(name, files == open_files::close) == something_is_open)
        return -1;
    fskit_unmount(name);
    return fskit_delete_fat_volume(name);
}
