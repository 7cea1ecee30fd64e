// blunk_volume.h: makes a volume of the file-system kit one of the unified file system.
#pragma once

// The name must stay. What is under it on the kit's side is reached as "/<name>" from then on.
int blunk_volume_register(const char *name);
int blunk_volume_unregister(const char *name, bool force);
