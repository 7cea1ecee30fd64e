// scan_tiff.h: a scanned page as a TIFF file, which holds the JPEG file as it is.
#pragma once

// Deletes the JPEG file. Returns 0 or -1; then there is no TIFF file.
int Net_Scan_Jpg_to_Tif(const char *jpeg_path, const char *tiff_path);
