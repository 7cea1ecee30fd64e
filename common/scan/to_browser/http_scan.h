// http_scan.h: a browser fetches a scan from the glass as a JPEG picture, at "/dev/scan".
//
//     POST /dev/scan?type=color&dpi=300       http_scan_query.h has the arguments
//
//     200   the picture, compressed while it is scanned. If the scan breaks off, so does the
//           connection, and no part of a picture passes for the whole.
//     400   the arguments fit no scan
//     405   for any method but POST
//     503   another browser is scanning, or the scanner can't be had
#pragma once

// Starts the module's thread, and registers the debug command "httpscan start".
void http_scan_init();
