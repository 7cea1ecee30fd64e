// z_decompress_archive.h: gzip-compressed tar archives on the printer's volumes. Paths are
// absolute. Progress is printed to the running command's output.
#pragma once

// Unpacks the archive into a directory, or for null beside itself. Returns 1 when it was opened.
int z_decompress_archive(const char *archive, const char *target);
int z_list_archive(const char *archive);

void zarch_cmd_register();
