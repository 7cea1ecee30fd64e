// blunk_volume.h: makes a volume of the file-system kit one of the unified file system.
#pragma once

// The kit's volume, which must be mounted, is then reached as "/<name>". The name is not copied.
// Returns 0, or -1 when another volume has it or there are too many.
int blunk_volume_register(const char *name);
// Returns 0, -1 when there is no such volume, or -2 when something on it is open. With `force` that
// is closed.
int blunk_volume_unregister(const char *name, bool force);
