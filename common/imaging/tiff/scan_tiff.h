// scan_tiff.h: a scanned page as a TIFF file, which holds the JPEG file as it is.
#pragma once

// Returns 0, and has then deleted the JPEG file; or -1, with that file as it was and no TIFF file.
int Net_Scan_Jpg_to_Tif(const char *jpeg_path, const char *tiff_path);
