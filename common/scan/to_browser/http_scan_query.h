// http_scan_query.h: the arguments of a browser's request for a scan, in its query or its form.
//
//     type                                 "mono" (the default) or "color"
//     dpi                                  75, 150, 300 or 600; anything else counts as 300
//     brightness, contrast, sharpness      in percent, 0 to 300
//     xn, xd, yn, yd                       the scale, as numerators and denominators; it counts
//                                          only when all four are there
//
// They count in their order: "type" begins with new settings, and so drops the tones before it.
#pragma once

#include "common/network/http/http_resource.h"
#include "common/network/http/syntax.h"

struct scanvar;

// Returns http_ok with settings that fit a scan, for scanvar_delete(). Otherwise there are none,
// and the result is what to answer the browser.
http_status_t http_scan_read_query(const http_pairs &arguments, scanvar *&settings);
