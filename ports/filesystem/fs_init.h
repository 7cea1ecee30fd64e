// fs_init.h: brings up the volumes that can be written.
#pragma once

// Starts the thread that brings up "/tmp", a volume in memory.
void fs_thread_start();
// Waits until it is there, or has failed.
void file_system_wait_until_ready();

// Makes an empty volume in memory, "/<name>". The name is not copied. Returns 0 when it is there.
int file_system_init_ram_storage(const char *ram_partition_name);

struct fskit_drive;
enum class drive_content : bool { kept, erased };
enum class open_files : bool { refuse, close };

// Makes the first partition of a drive a volume, or all of a drive that has none. The drive's name
// is not copied. Returns 0, or -1 on failure.
int file_system_mount_drive(fskit_drive drive, drive_content content);
// Returns 0. While something on the drive is open, open_files::refuse returns -1 and changes
// nothing.
int file_system_unmount_drive(const char *name, open_files files);
