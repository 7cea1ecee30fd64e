#include "common/print/parsers/raster/raster_parser.h"

int unirast_last_job_aborted = 0;
