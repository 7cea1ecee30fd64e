// raster_rows.h: the rows of a URF, PWG or CUPS raster page.
//
// A compressed row begins with a byte that says how many more times it is repeated. Runs of pixels
// follow (of bytes, in a 1-bit row), each after a code:
//
//     0 to 127     the next pixel, code + 1 times
//     128          white to the end of the row
//     129 to 255   257 - code pixels as they are
#pragma once

#include "common/print/parsers/raster/raster_headers.h"

// Reads all rows of the page into the feeder. Returns false when the document can't go on.
bool raster_read_rows(parser_job &job, const raster_page &page, bool is_compressed,
                      page_feeder &feeder);
