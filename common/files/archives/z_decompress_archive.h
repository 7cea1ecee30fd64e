// z_decompress_archive.h: tar archives on the printer's volumes, gzip-compressed or not. Paths are
// absolute. Progress is printed to the running command's output.
#pragma once

// Return 1 when the archive was opened, whatever it holds, else 0. The first unpacks it into a
// directory, or for null beside itself, and refuses names that don't end like a tar archive's.
int z_decompress_archive(const char *archive, const char *target);
int z_list_archive(const char *archive);

// Registers the commands "zarch".
void zarch_cmd_register();
