// blunk_volume.h: makes a volume of the file-system kit one of the unified file system.
#pragma once

// The name is not copied. The kit's volume is then reached as "/<name>".
int blunk_volume_register(const char *name);
int blunk_volume_unregister(const char *name, bool force);
