// fs_init.h: brings up the volumes that can be written.
#pragma once

// Starts the thread that brings up "/tmp", a volume in memory.
void fs_thread_start();
// Waits until it is there, or has failed.
void file_system_wait_until_ready();

// Makes an empty volume in memory, "/<name>". The name is not copied. Returns 0 when it is there.
int file_system_init_ram_storage(const char *ram_partition_name);

struct fskit_drive;

// Makes the first partition of a drive a volume, or all of a drive that has none. With `format` it
// is emptied first. The drive's name is not copied. Returns 0, or -1 on failure.
int file_system_mount_drive(fskit_drive drive, bool format);
// Returns 0. While something on the drive is open it returns -1 and changes nothing, unless `force`
// closes that.
int file_system_unmount_drive(const char *name, bool force);
